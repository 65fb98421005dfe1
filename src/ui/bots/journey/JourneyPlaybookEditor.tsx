import {
  BOT_JOURNEY_FIELD_LABEL_MAX,
  BOT_JOURNEY_MAX_FIELDS,
  BOT_JOURNEY_MAX_NEW_PER_RUN,
  BOT_JOURNEY_MAX_STAGES,
  BOT_JOURNEY_MIN_STAGES,
  BOT_JOURNEY_STAGE_GOAL_MAX,
  BOT_JOURNEY_STAGE_NAME_MAX,
  type BotJourneyPlaybookInput,
  type BotJourneyView,
} from '@halvek/shared/domain/bot/journey';
import type { BotScheduleUnit } from '@halvek/shared/domain/bot/schedule';
import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react';
import { type SubmitEvent, useId, useState } from 'react';
import { Button, Dialog, Field, IconButton, Problem, useAction } from '../../kit/index.ts';
import { useForm } from '../../store/drafts.ts';
import { UNITS } from '../schedules/interval.ts';
import { useText } from '../texts.ts';
import {
  draftFromPlaybook,
  draftIsDirty,
  draftIsValid,
  draftToInput,
  emptyField,
  emptyStage,
  type FieldDraft,
  moveRow,
  type PlaybookDraft,
  type PlaybookDraftErrors,
  type StageDraft,
  validateDraft,
  withAdded,
} from './playbookDraft.ts';

const TEXTS = ['draft', 'stages', 'name', 'goal', 'fields', 'label'];

/** Beyond a name's limit, so that the person is told instead of being cut off. */
const TYPED_MAX = 60;

interface EditorProps {
  /** Where it is kept until it is saved. */
  place: string;
  journey: BotJourneyView;
  onSave: (input: BotJourneyPlaybookInput) => Promise<unknown>;
  onClose: () => void;
}

export function JourneyPlaybookEditor({ place, journey: { playbook, counts }, onSave, onClose }: EditorProps) {
  const t = useText();
  const id = useId();
  const { busy, error, run } = useAction();
  const [stored] = useState(() => draftFromPlaybook(playbook));
  const { form, change, ...kept } = useForm(place, { draft: stored }, TEXTS);
  const draft = withAdded(form.draft, stored);
  const edit = (part: Partial<PlaybookDraft>) => change({ draft: { ...draft, ...part, known: stored.known } });
  const errors = validateDraft(draft);
  const canSave = !busy && draftIsValid(errors) && draftIsDirty(draft, playbook);
  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    if (!canSave || !(await run(() => onSave(draftToInput(draft))))) return;
    kept.forget();
    onClose();
  };
  const footer = (
    <Button variant="primary" type="submit" form={id} disabled={!canSave}>
      {busy && <i className="spinner" />}
      {t('bots.journey.playbook.save')}
    </Button>
  );
  const title = t('bots.journey.playbook.title');
  return (
    <Dialog title={title} width={672} busy={busy} form={kept} onClose={onClose} footer={footer}>
      <p className="dim">{t(playbook ? 'bots.journey.playbook.editHint' : 'bots.journey.playbook.emptyHint')}</p>
      <form id={id} className="form max-h-[55vh] overflow-auto pr-1" aria-label={title} onSubmit={submit}>
        <Stages
          rows={draft.stages}
          errors={errors.perStage}
          cards={new Map(Object.entries(counts.byStage))}
          onChange={(stages) => edit({ stages })}
        />
        <Fields rows={draft.fields} errors={errors.perField} onChange={(fields) => edit({ fields })} />
        <Field
          id={`${id}-new`}
          label={t('bots.journey.playbook.maxNewLabel')}
          error={errors.maxNew && t('bots.journey.playbook.error.maxNew', { max: BOT_JOURNEY_MAX_NEW_PER_RUN })}
        >
          <input
            id={`${id}-new`}
            className="input input-compact num w-20"
            inputMode="numeric"
            aria-invalid={errors.maxNew}
            value={draft.maxNewPerRun}
            onChange={({ target }) => edit({ maxNewPerRun: target.value })}
          />
        </Field>
      </form>
      <Problem>{error}</Problem>
    </Dialog>
  );
}

interface Rows<T> {
  rows: T[];
  onChange: (rows: T[]) => void;
}

function Stages({
  errors,
  cards,
  ...list
}: Rows<StageDraft> & { errors: PlaybookDraftErrors['perStage']; cards: Map<string | undefined, number> }) {
  const t = useText();
  const { rows, onChange } = list;
  const title = t('bots.journey.playbook.stagesTitle');
  return (
    <section className="grid gap-2" aria-label={title}>
      <h3 className="label">{title}</h3>
      {rows.map((stage, index) => {
        const n = index + 1;
        const { name, goal, wait } = errors[index]!;
        const count = cards.get(stage.id) ?? 0;
        const change = (part: Partial<StageDraft>) => onChange(rows.with(index, { ...stage, ...part }));
        return (
          <div key={stage.localKey} className="grid gap-1.5 border-b border-line pb-2 pl-6">
            <div className="row gap-1.5">
              <span className="count -ml-6 w-4.5 flex-none">{n}</span>
              <input
                className="input input-compact"
                maxLength={TYPED_MAX}
                aria-label={t('bots.journey.playbook.stageName', { n })}
                aria-invalid={Boolean(name)}
                placeholder={t('bots.journey.playbook.namePlaceholder')}
                value={stage.name}
                onChange={({ target }) => change({ name: target.value })}
              />
              <input
                className="input input-compact num w-18 flex-none"
                inputMode="numeric"
                aria-label={t('bots.journey.playbook.waitValue', { n })}
                aria-invalid={Boolean(wait)}
                disabled={n === rows.length}
                value={stage.value}
                onChange={({ target }) => change({ value: target.value })}
              />
              <select
                className="input input-compact w-28 flex-none"
                aria-label={t('bots.journey.playbook.waitUnit', { n })}
                disabled={n === rows.length}
                value={stage.unit}
                onChange={({ target }) => change({ unit: target.value as BotScheduleUnit })}
              >
                {UNITS.map((unit) => (
                  <option key={unit} value={unit}>
                    {t(`bots.journey.playbook.unit.${unit}`)}
                  </option>
                ))}
              </select>
              <RowButtons
                {...list}
                index={index}
                names={['moveUp', 'moveDown', 'remove']}
                fewest={BOT_JOURNEY_MIN_STAGES}
                held={count > 0 ? t('bots.journey.playbook.removeHeld', { count }) : undefined}
              />
            </div>
            <Problem>
              {name && t(`bots.journey.playbook.error.name.${name}`, { max: BOT_JOURNEY_STAGE_NAME_MAX })}
            </Problem>
            <Problem>{wait && t(`bots.journey.playbook.error.wait.${wait}`)}</Problem>
            <input
              className="input input-compact"
              aria-label={t('bots.journey.playbook.stageGoal', { n })}
              aria-invalid={goal}
              placeholder={t('bots.journey.playbook.goalPlaceholder')}
              value={stage.goal}
              onChange={({ target }) => change({ goal: target.value })}
            />
            <Problem>
              {goal && t('bots.journey.playbook.error.goal.tooLong', { max: BOT_JOURNEY_STAGE_GOAL_MAX })}
            </Problem>
          </div>
        );
      })}
      <AddRow
        label={t('bots.journey.playbook.add')}
        full={rows.length >= BOT_JOURNEY_MAX_STAGES && t('bots.journey.playbook.full', { max: BOT_JOURNEY_MAX_STAGES })}
        onClick={() => onChange([...rows, emptyStage()])}
      />
    </section>
  );
}

function Fields({ errors, ...list }: Rows<FieldDraft> & { errors: PlaybookDraftErrors['perField'] }) {
  const t = useText();
  const { rows, onChange } = list;
  const title = t('bots.journey.playbook.fieldsTitle');
  const max = BOT_JOURNEY_MAX_FIELDS;
  return (
    <section className="grid gap-2" aria-label={title}>
      <h3 className="label">{title}</h3>
      <p className="field-hint">{t('bots.journey.playbook.fieldsHint', { max })}</p>
      {rows.map((field, index) => {
        const error = errors[index];
        return (
          <div key={field.localKey} className="grid gap-1.5">
            <div className="row gap-1.5">
              <input
                className="input input-compact"
                maxLength={TYPED_MAX}
                aria-label={t('bots.journey.playbook.fieldLabel', { n: index + 1 })}
                aria-invalid={Boolean(error)}
                placeholder={t('bots.journey.playbook.fieldPlaceholder')}
                value={field.label}
                onChange={({ target }) => onChange(rows.with(index, { ...field, label: target.value }))}
              />
              <RowButtons {...list} index={index} names={['fieldUp', 'fieldDown', 'fieldRemove']} />
            </div>
            <Problem>
              {error && t(`bots.journey.playbook.error.field.${error}`, { max: BOT_JOURNEY_FIELD_LABEL_MAX })}
            </Problem>
          </div>
        );
      })}
      <AddRow
        label={t('bots.journey.playbook.fieldAdd')}
        full={rows.length >= max && t('bots.journey.playbook.fieldsFull', { max })}
        onClick={() => onChange([...rows, emptyField()])}
      />
    </section>
  );
}

interface RowButtonsProps<T> extends Rows<T> {
  index: number;
  names: ['moveUp', 'moveDown', 'remove'] | ['fieldUp', 'fieldDown', 'fieldRemove'];
  fewest?: number;
  /** Why the row must stay. */
  held?: string | undefined;
}

function RowButtons<T>({ rows, onChange, index, names, fewest = 0, held }: RowButtonsProps<T>) {
  const t = useText();
  const name = (place: 0 | 1 | 2) => t(`bots.journey.playbook.${names[place]}`, { n: index + 1 });
  return (
    <div className="flex flex-none">
      <IconButton label={name(0)} disabled={index === 0} onClick={() => onChange(moveRow(rows, index, -1))}>
        <ArrowUp className="icon" />
      </IconButton>
      <IconButton
        label={name(1)}
        disabled={index === rows.length - 1}
        onClick={() => onChange(moveRow(rows, index, 1))}
      >
        <ArrowDown className="icon" />
      </IconButton>
      <Button
        className="px-1.5"
        aria-label={name(2)}
        title={name(2)}
        disabled={rows.length <= fewest}
        disabledReason={held}
        onClick={() => onChange(rows.toSpliced(index, 1))}
      >
        <X className="icon" />
      </Button>
    </div>
  );
}

function AddRow({ label, full, onClick }: { label: string; full: string | false; onClick: () => void }) {
  return (
    <Button variant="outline" className="justify-self-start" disabledReason={full || undefined} onClick={onClick}>
      <Plus className="icon" />
      {label}
    </Button>
  );
}
