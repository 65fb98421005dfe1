import type { TeachRecording } from '@halvek/shared/domain/teach/recording';
import type { TaughtSkill, TeachSkillDraft } from '@halvek/shared/domain/teach/skill';
import { RotateCcw, Save, Trash2, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button, ConfirmDialog, Problem, takeLostFocus, useAction } from '../../kit/index.ts';
import { useForm, useReviews } from '../../store/drafts.ts';
import { useText } from '../texts.ts';
import { FormPage } from './FormPage.tsx';
import { SkillBotsPicker, SkillEditor } from './SkillEditor.tsx';
import { formFrom, isDirty, isValid, toInput } from './skillForm.ts';
import { explained } from './teachCalls.ts';

export type Leaving = 'discard' | 'rerecord';

interface FinishedProps {
  recording: TeachRecording;
  onLeave: (how: Leaving) => Promise<void>;
}

export function TeachReview({
  recording,
  draft,
  onLeave,
  onSaved,
}: FinishedProps & { draft: TeachSkillDraft; onSaved: (skill: TaughtSkill) => void }) {
  const t = useText();
  const { busy, error, run } = useAction();
  const {
    form: edited,
    change,
    forget,
  } = useForm(recording.id, { ...formFrom(draft), botIds: [] as string[] }, undefined, useReviews);
  const { botIds, ...form } = edited;
  const [showErrors, setShowErrors] = useState(false);
  const [leaving, setLeaving] = useState<Leaving | null>(null);
  const save = () => {
    setShowErrors(true);
    if (!isValid(form)) return;
    void run(async () => {
      const skill = await explained(evu.bots.teachSave(recording.id, toInput(form), botIds));
      forget();
      onSaved(skill);
    });
  };
  const buttons = (
    <>
      <LeaveButtons again="outline" onLeave={setLeaving} />
      <Button variant="primary" onClick={save}>
        {busy ? <i className="spinner" /> : <Save className="icon" />}
        {t('bots.teach.review.save')}
      </Button>
    </>
  );
  const problem = showErrors && !isValid(form) ? t('bots.teach.review.fixErrors') : error;
  return (
    <FormPage label={t('bots.teach.review.title')} busy={busy} problem={problem} buttons={buttons}>
      <header className="page-title">
        <h1 ref={takeLostFocus} tabIndex={-1}>
          {t('bots.teach.review.title')}
        </h1>
        <p>{t('bots.teach.review.subtitle')}</p>
        <p className="wrap-anywhere">
          {t('bots.teach.review.recordedAs')} <span className="ink">{recording.description}</span>
        </p>
      </header>
      <SkillEditor value={form} onChange={change} showErrors={showErrors} compiledBy={draft.compiledBy} />
      <SkillBotsPicker value={botIds} onChange={(chosen) => change({ botIds: chosen })} />
      {leaving && (
        <ConfirmDialog
          title={t(`bots.teach.review.confirm.${leaving}.title`)}
          confirm={t(`bots.teach.review.confirm.${leaving}.go`)}
          cancel={t('bots.teach.review.confirm.back')}
          onConfirm={() => onLeave(leaving).then(forget)}
          onClose={() => setLeaving(null)}
        >
          <p>{t(`bots.teach.review.confirm.${leaving}.body`)}</p>
          {isDirty(form, draft) && <p className="warn mt-2">{t('bots.teach.review.confirm.dirty')}</p>}
        </ConfirmDialog>
      )}
    </FormPage>
  );
}

export function FailedPanel({ recording, onLeave }: FinishedProps) {
  const t = useText();
  const { busy, error, run } = useAction();
  return (
    <div ref={takeLostFocus} tabIndex={-1} className="empty grow outline-none" role="alert">
      <TriangleAlert className="icon" />
      <b>{t('bots.teach.failed.title')}</b>
      <p>{recording.error ?? t('bots.teach.error.generic')}</p>
      <Problem>{error}</Problem>
      <fieldset className="row mt-3" disabled={busy}>
        <LeaveButtons again="primary" onLeave={(how) => void run(() => onLeave(how))} />
      </fieldset>
    </div>
  );
}

function LeaveButtons({ again, onLeave }: { again: 'primary' | 'outline'; onLeave: (how: Leaving) => void }) {
  const t = useText();
  return (
    <>
      <Button onClick={() => onLeave('discard')}>
        <Trash2 className="icon" />
        {t('bots.teach.review.discard')}
      </Button>
      <Button variant={again} onClick={() => onLeave('rerecord')}>
        <RotateCcw className="icon" />
        {t('bots.teach.review.rerecord')}
      </Button>
    </>
  );
}
