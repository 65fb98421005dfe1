import { Check, ChevronDown, CircleDashed, Sparkles, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button, IconButton } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { type Milestone, useTour } from '../tour.ts';
import { JOURNEY_MILESTONES, STEP_FOR_MILESTONE } from './journey.ts';

const CELEBRATION_MS = 4800;
const total = JOURNEY_MILESTONES.length;

/** The first steps that the person has taken, and those to come. */
export function JourneyChecklist() {
  const t = useText();
  const { journey, checklistOpen, checklistDismissed, introSeen, status } = useTour();
  const { setChecklistOpen, dismissChecklist, goTo } = useTour.getState();
  const [celebrating, setCelebrating] = useState(false);
  const done = JOURNEY_MILESTONES.filter((milestone) => journey[milestone]).length;

  useEffect(() => {
    if (!useTour.getState().checklistDismissed) setChecklistOpen(true);
  }, [setChecklistOpen]);
  const isRailFolded = useApp((state) => state.sidebarCollapsed);
  useEffect(() => {
    if (isRailFolded) setChecklistOpen(false); // the list has its room in the sidebar, and would cover the panes
  }, [isRailFolded, setChecklistOpen]);
  const isComplete = done === total && !checklistDismissed;
  if (isComplete && !celebrating) setCelebrating(true);
  useEffect(() => {
    if (isComplete) dismissChecklist(); // for good; the celebration ends by itself
  }, [isComplete, dismissChecklist]);
  useEffect(() => {
    if (!celebrating) return;
    const timer = setTimeout(() => setCelebrating(false), CELEBRATION_MS);
    return () => clearTimeout(timer);
  }, [celebrating]);

  if (celebrating) return <Celebration onClose={() => setCelebrating(false)} />;
  if (!introSeen || status === 'pending' || checklistDismissed || done === total) return null;

  const label = t('onboarding.journey.label', { done, total });
  if (!checklistOpen) {
    return (
      <button type="button" className="journey-button" title={label} onClick={() => setChecklistOpen(true)}>
        <CircleDashed className="icon" />
        {label}
      </button>
    );
  }
  const next = JOURNEY_MILESTONES.find((milestone) => !journey[milestone]);
  const step = next && STEP_FOR_MILESTONE[next];
  return (
    <aside className="journey" aria-label={label}>
      <header className="row">
        <ProgressRing done={done} total={total} />
        <div className="grow">
          <h2 className="text-12">{t('onboarding.journey.title')}</h2>
          <p className="dim text-11">{label}</p>
        </div>
        <IconButton small label={t('onboarding.journey.collapse')} onClick={() => setChecklistOpen(false)}>
          <ChevronDown className="icon icon-12" />
        </IconButton>
        <IconButton small label={t('onboarding.journey.dismiss')} onClick={dismissChecklist}>
          <X className="icon icon-12" />
        </IconButton>
      </header>
      <ul>
        {JOURNEY_MILESTONES.map((milestone) => (
          <JourneyItem key={milestone} milestone={milestone} reached={journey[milestone]} />
        ))}
      </ul>
      {step && (
        <footer>
          <p className="dim">{t(`onboarding.journey.${next}.hint`)}</p>
          <Button variant="outline" size="xs" onClick={() => goTo(step)}>
            {t('onboarding.journey.showMe')}
          </Button>
        </footer>
      )}
    </aside>
  );
}

function JourneyItem({ milestone, reached }: { milestone: Milestone; reached: boolean }) {
  const t = useText();
  return (
    <li className={reached ? 'is-reached' : undefined}>
      <i aria-hidden>{reached && <Check className="icon" />}</i>
      {t(`onboarding.journey.${milestone}.title`)}
    </li>
  );
}

/** How many steps are done. The circle's length counts as 1, so that the dash is a share of it. */
function ProgressRing({ done, total: all }: { done: number; total: number }) {
  return (
    <svg className="journey-ring" viewBox="0 0 32 32" aria-hidden>
      <circle cx="16" cy="16" r="13" />
      {done > 0 && <circle cx="16" cy="16" r="13" pathLength={1} strokeDasharray={`${done / all} 1`} />}
    </svg>
  );
}

function Celebration({ onClose }: { onClose: () => void }) {
  const t = useText();
  return (
    <div className="journey" role="status">
      <header className="row items-start">
        <Sparkles className="icon accent mt-0.5" />
        <h2 className="grow text-12">{t('onboarding.journey.completeTitle')}</h2>
        <IconButton small label={t('common.close')} onClick={onClose}>
          <X className="icon icon-12" />
        </IconButton>
      </header>
      <p>{t('onboarding.journey.completeBody')}</p>
    </div>
  );
}
