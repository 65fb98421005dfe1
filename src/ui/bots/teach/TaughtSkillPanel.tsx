import type { TaughtSkill } from '@halvek/shared/domain/teach/skill';
import { GraduationCap } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, CancelButton, LoadingLines, useAction, useQuery } from '../../kit/index.ts';
import { useForm } from '../../store/drafts.ts';
import { Meta, ViewHead } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { FormPage } from './FormPage.tsx';
import { SkillBotsPicker, SkillEditor } from './SkillEditor.tsx';
import { formFrom, isDirty, isValid, SKILL_TEXTS, toInput } from './skillForm.ts';
import { explained } from './teachCalls.ts';

export function TaughtSkillPanel({ skillId, onBack }: { skillId: string; onBack: () => void }) {
  const t = useText();
  const { data: skill, error, change } = useQuery(skillId, () => explained(evu.bots.taughtSkill(skillId)));
  const head = (actions?: ReactNode) => (
    <ViewHead
      back={t('bots.teach.skill.back')}
      onBack={onBack}
      icon={<GraduationCap className="icon dim" />}
      title={skill?.name ?? t('bots.teach.skill.edit')}
    >
      {actions}
    </ViewHead>
  );
  if (skill) return <SkillSheet skill={skill} onStored={change} head={head} />;
  return (
    <>
      {head()}
      {error ? (
        <div className="empty grow" role="alert">
          <b>{error.message}</b>
          <Button variant="outline" onClick={onBack}>
            {t('bots.teach.skill.back')}
          </Button>
        </div>
      ) : (
        <LoadingLines className="p-6" />
      )}
    </>
  );
}

/** What is written in its form. */
const TEXTS = [...Object.keys(SKILL_TEXTS), 'params', 'example', 'steps', 'instruction', 'fixed'];

interface SkillSheetProps {
  skill: TaughtSkill;
  onStored: (skill: TaughtSkill) => void;
  head: (actions: ReactNode) => ReactNode;
}

function SkillSheet({ skill, onStored, head }: SkillSheetProps) {
  const t = useText();
  const { busy, error, run } = useAction();
  const stored = { ...formFrom(skill), botIds: skill.botIds };
  const { form: draft, change, ...kept } = useForm(`skill ${skill.id}`, stored, TEXTS);
  const { botIds, ...form } = draft;
  const [showErrors, setShowErrors] = useState(false);
  const [saved, setSaved] = useState(false);
  const botsChanged = new Set(botIds).symmetricDifference(new Set(skill.botIds)).size > 0;
  const dirty = botsChanged || isDirty(form, skill);

  const save = async () => {
    if (isDirty(form, skill)) {
      // Taken over at once: the same patch would be refused a second time, should the bots fail.
      onStored(await explained(evu.bots.taughtSkillUpdate(skill.id, toInput(form))));
      change(formFrom(skill));
    }
    if (botsChanged) onStored(await explained(evu.bots.taughtSkillSetBots(skill.id, botIds)));
    kept.forget();
  };
  const submit = async () => {
    setShowErrors(!isValid(form));
    setSaved(isValid(form) && (await run(save)));
  };
  const problem = showErrors && !isValid(form) ? t('bots.teach.review.fixErrors') : error;
  return (
    <>
      {head(
        <>
          <span className="accent ml-auto" role="status">
            {saved && !dirty && t('bots.teach.skill.saved')}
          </span>
          {dirty && (
            <>
              <span className="dim text-11">{t('common.changed')}</span>
              <CancelButton disabled={busy} form={kept} />
            </>
          )}
          <Button variant="primary" disabled={busy || !dirty} onClick={submit}>
            {busy && <i className="spinner" />}
            {t('bots.teach.skill.save')}
          </Button>
        </>,
      )}
      <FormPage label={skill.name} busy={busy} problem={problem}>
        <dl className="grid grid-cols-[1fr_2fr_auto] gap-4">
          <Meta label={t('bots.teach.skill.site')} value={skill.site} />
          <Meta label={t('bots.teach.skill.taughtAs')} value={skill.taughtAs} />
          <Meta label={t('bots.teach.skill.compiledBy')} value={t(`bots.teach.skill.compiled.${skill.compiledBy}`)} />
        </dl>
        <SkillEditor value={form} onChange={change} showErrors={showErrors} compiledBy={skill.compiledBy} />
        <SkillBotsPicker value={botIds} onChange={(chosen) => change({ botIds: chosen })} />
        <details>
          <summary className="ink">{t('bots.teach.skill.markdown')}</summary>
          <pre className="card raw-text mt-2 max-h-96 overflow-auto" tabIndex={0}>
            {skill.markdown}
          </pre>
        </details>
      </FormPage>
    </>
  );
}
