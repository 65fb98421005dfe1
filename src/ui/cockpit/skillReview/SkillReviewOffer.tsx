import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { Avatar, Button, ipcMessage, Modal, Problem } from '../../kit/index.ts';
import { useMissionsIntroDue } from '../../missions/index.ts';
import { selectShouldAutoStart, useTour } from '../../onboarding/tour.ts';
import { useApp } from '../../store/app.ts';
import { acceptSkillReviewOffer } from '../../store/missions.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useActiveWorkspace } from '../../store/selectors.ts';
import { dismissSkillReviewOffer } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';
import { shouldOfferSkillReview } from './shouldOfferSkillReview.ts';

/** Offers a skill review for a project that had none. */
export function SkillReviewOffer() {
  const workspace = useActiveWorkspace();
  const onCockpit = useApp((state) => state.screen === 'cockpit');
  const touring = useTour((tour) => tour.active || selectShouldAutoStart(tour));
  const introDue = useMissionsIntroDue(); // one question after the other
  const [answering, setAnswering] = useState<'accept' | 'dismiss' | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);

  const isDue = shouldOfferSkillReview(workspace);
  if (!workspace || !onCockpit || touring || introDue || !(isDue || answering || refusal !== null)) return null;

  const answer = async (choice: 'accept' | 'dismiss') => {
    setAnswering(choice);
    setRefusal(null);
    try {
      await (choice === 'accept' ? acceptSkillReviewOffer : dismissSkillReviewOffer)(workspace.id);
    } catch (error) {
      setRefusal(ipcMessage(error));
    }
    setAnswering(null);
  };
  return (
    <OfferCard
      project={workspace.name}
      answering={answering}
      refusal={refusal}
      onAccept={() => answer('accept')}
      // After a failed start the offer is already answered: there is only the message to close.
      onDismiss={() => (isDue ? answer('dismiss') : setRefusal(null))}
    />
  );
}

interface OfferCardProps {
  project: string;
  answering: 'accept' | 'dismiss' | null;
  refusal: string | null;
  onAccept: () => void;
  onDismiss: () => void;
}

function OfferCard({ project, answering, refusal, onAccept, onDismiss }: OfferCardProps) {
  const t = useText();
  const busy = answering !== null;
  useSuspendNativeViews(true);
  const escape = () => {
    if (!busy) onDismiss();
  };
  return (
    <Modal unasked label={t('skillReview.offerTitle')} onEscape={escape}>
      <div className="dialog-body justify-items-center gap-3 px-8 pt-8 pb-6 text-center text-13">
        <Avatar size={40} ring>
          <Sparkles className="icon icon-16" />
        </Avatar>
        <div className="grid gap-1">
          <span className="label">{project}</span>
          <h2 className="text-16">{t('skillReview.offerTitle')}</h2>
        </div>
        <p className="text-pretty">{t('skillReview.offerBody')}</p>
        <Problem className="text-left">{refusal}</Problem>
      </div>
      <footer className="dialog-foot">
        <Button disabled={busy} onClick={onDismiss}>
          {t('skillReview.offerDismiss')}
        </Button>
        <Button variant="primary" disabled={busy} onClick={onAccept}>
          {answering === 'accept' && <i className="spinner" />}
          {t('skillReview.offerAccept')}
        </Button>
      </footer>
    </Modal>
  );
}
