import { MAX_BOT_MESSAGE } from '@halvek/shared/domain/bot/bot';
import { type BotSchedule, type BotScheduleUnit, MAX_BOT_SCHEDULE_NAME } from '@halvek/shared/domain/bot/schedule';
import { type SubmitEvent, useId, useState } from 'react';
import { Button, describedBy, Dialog, Field, parseBrowserError, Problem, Toggle, useAction } from '../../kit/index.ts';
import { useForm } from '../../store/drafts.ts';
import { upsertSchedule } from '../store/bots.ts';
import { useText } from '../texts.ts';
import { draftToInput, hasErrors, scheduleDraft, validateDraft } from './draft.ts';
import { UNITS } from './interval.ts';

interface ScheduleDialogProps {
  botId: string;
  /** None for a new one. */
  schedule: BotSchedule | undefined;
  onClose: () => void;
}

export function ScheduleDialog({ botId, schedule, onClose }: ScheduleDialogProps) {
  const t = useText();
  const id = useId();
  const place = `${botId} ${schedule?.id ?? 'new schedule'}`;
  const { form: draft, change, ...kept } = useForm(place, scheduleDraft(schedule), ['name', 'briefing']);
  const [attempted, setAttempted] = useState(false);
  const { busy, error: saveError, run } = useAction();
  const errors = validateDraft(draft);

  const save = async () => {
    const input = draftToInput(draft, schedule);
    const saved = schedule ? evu.bots.scheduleUpdate(schedule.id, input) : evu.bots.scheduleCreate({ botId, ...input });
    const answer = await saved.catch((cause: unknown) => {
      const { code, message } = parseBrowserError(cause);
      throw new Error((code === 'bots/schedule-invalid' && message) || t('bots.schedules.form.saveError'), { cause });
    });
    upsertSchedule(answer.schedule);
  };
  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    setAttempted(true);
    if (busy || hasErrors(errors) || !(await run(save))) return;
    kept.forget();
    onClose();
  };

  /** What a field and its control need, to be read out together. */
  const field = (key: keyof typeof errors, message: string | undefined, hint?: string) => {
    const own = `${id}-${key}`;
    const error = attempted ? message : undefined;
    return {
      frame: { id: own, label: t(`bots.schedules.form.${key}.label`), hint, error },
      control: { id: own, 'aria-invalid': Boolean(error), 'aria-describedby': describedBy(own, hint, error) },
    };
  };
  const name = field(
    'name',
    errors.name && t(`bots.schedules.form.name.error.${errors.name}`, { max: MAX_BOT_SCHEDULE_NAME }),
  );
  const briefing = field(
    'briefing',
    errors.briefing && t(`bots.schedules.form.briefing.error.${errors.briefing}`, { max: MAX_BOT_MESSAGE }),
    t('bots.schedules.form.briefing.hint'),
  );
  const every = field(
    'every',
    errors.every && t(`bots.schedules.form.every.error.${errors.every}`),
    t('bots.schedules.form.every.hint'),
  );

  const footer = (
    <Button variant="primary" type="submit" form={id} disabled={busy}>
      {busy && <i className="spinner" />}
      {t(schedule ? 'bots.schedules.form.save' : 'bots.schedules.form.create')}
    </Button>
  );
  const title = t(schedule ? 'bots.schedules.form.editTitle' : 'bots.schedules.form.createTitle');
  return (
    <Dialog title={title} width={520} busy={busy} form={kept} onClose={onClose} footer={footer}>
      <form id={id} className="grid gap-4" noValidate onSubmit={submit}>
        <Field {...name.frame}>
          <input
            {...name.control}
            className="input"
            autoFocus
            placeholder={t('bots.schedules.form.name.placeholder')}
            value={draft.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        </Field>
        <Field {...briefing.frame}>
          <textarea
            {...briefing.control}
            className="input"
            rows={5}
            placeholder={t('bots.schedules.form.briefing.placeholder')}
            value={draft.briefing}
            onChange={({ target }) => change({ briefing: target.value })}
          />
        </Field>
        <Field {...every.frame}>
          <div className="row">
            <input
              {...every.control}
              className="input num w-24"
              inputMode="numeric"
              value={draft.value}
              onChange={({ target }) => change({ value: target.value })}
            />
            <select
              className="input w-36"
              aria-label={t('bots.schedules.form.every.unit')}
              value={draft.unit}
              onChange={({ target }) => change({ unit: target.value as BotScheduleUnit })}
            >
              {UNITS.map((unit) => (
                <option key={unit} value={unit}>
                  {t(`bots.schedules.form.units.${unit}`)}
                </option>
              ))}
            </select>
          </div>
        </Field>
        <Toggle
          label={t('bots.schedules.form.enabled')}
          checked={draft.enabled}
          onChange={(enabled) => change({ enabled })}
        />
        <Problem>{saveError}</Problem>
      </form>
    </Dialog>
  );
}
