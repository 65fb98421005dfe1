import {
  BOT_JOURNEY_FIELD_VALUE_MAX,
  BOT_JOURNEY_LABEL_MAX,
  BOT_JOURNEY_NOTES_MAX,
  BOT_JOURNEY_STATUSES,
  type BotJourneyEntity,
  type BotJourneyEntityPatch,
  type BotJourneyPlaybook,
} from '@halvek/shared/domain/bot/journey';
import { Ban, X } from 'lucide-react';
import { type ChangeEvent, type SubmitEvent, useId, useState } from 'react';
import {
  Badge,
  Button,
  CancelButton,
  ConfirmDialog,
  Field,
  fmtDate,
  IconButton,
  useQuery,
  useReturnFocus,
} from '../../kit/index.ts';
import { useForm } from '../../store/drafts.ts';
import { Meta } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { useScheduleRevision } from '../useScheduleRevision.ts';
import { CopyKey } from './CopyKey.tsx';
import { buildEntityPatch, type EntityDraft, entityDraft, entityDraftValid } from './entityDraft.ts';
import { eventText, stageName } from './labels.ts';

interface CardProps {
  entity: BotJourneyEntity;
  playbook: BotJourneyPlaybook | null;
}
interface FormProps extends CardProps {
  /** Where its form is kept until it is saved. */
  place: string;
  busy: boolean;
  onSave: (patch: BotJourneyEntityPatch) => Promise<boolean>;
  onDelete: () => unknown;
  onClose: () => void;
}

export function JourneyEntityDetails(props: FormProps) {
  const t = useText();
  useReturnFocus();
  const { entity } = props;
  const [confirmDelete, setConfirmDelete] = useState(false);
  return (
    <aside className="panel detail journey-detail" aria-label={t('bots.journey.detail.title')}>
      <EntityForm {...props} onDelete={() => setConfirmDelete(true)} />
      {confirmDelete && (
        <ConfirmDialog
          title={t('bots.journey.delete.title')}
          confirm={t('bots.journey.delete.confirm')}
          cancel={t('bots.journey.delete.cancel')}
          onConfirm={props.onDelete}
          onClose={() => setConfirmDelete(false)}
        >
          {t(entity.status === 'opted_out' ? 'bots.journey.delete.bodyOptedOut' : 'bots.journey.delete.body')}
        </ConfirmDialog>
      )}
    </aside>
  );
}

function EntityForm({ place, entity, playbook, busy, onSave, onDelete, onClose }: FormProps) {
  const t = useText();
  const id = useId();
  const { fields: storedFields, ...stored } = entityDraft(entity);
  const keys = playbook?.fields.map(({ key }) => key) ?? [];
  // Of the columns' own fields, only what was written there: the bot may fill in others.
  const blank = { ...stored, fields: {} as Record<string, string> };
  const { form, change, ...kept } = useForm(place, blank, ['label', 'notes', 'fields', ...keys]);
  const draft = { ...form, fields: { ...storedFields, ...form.fields } };
  const write = (key: string, value: string) => {
    const { [key]: _, ...others } = form.fields;
    change({ fields: value === (storedFields[key] ?? '') ? others : { ...others, [key]: value } });
  };
  const patch = buildEntityPatch(entity, draft);
  const canSave = !busy && patch && entityDraftValid(draft);
  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    if (canSave && (await onSave(patch))) kept.forget();
  };
  const control = (key: Exclude<keyof EntityDraft, 'fields'>) => ({
    id: `${id}-${key}`,
    className: 'input input-compact',
    value: draft[key],
    onChange: ({ target }: ChangeEvent<Element & { value: string }>) => change({ [key]: target.value }),
  });
  const stages = playbook?.stages ?? [];
  const isOptedOut = entity.status === 'opted_out';

  return (
    <form className="flex min-h-0 flex-1 flex-col" onSubmit={submit}>
      <header className="panel-head">
        <h2 className="cut grow" title={entity.label}>
          {entity.label}
        </h2>
        {patch && <span className="dim text-11">{t('common.changed')}</span>}
        <IconButton label={t('bots.journey.detail.close')} onClick={onClose}>
          <X className="icon" />
        </IconButton>
      </header>
      <div className="panel-body">
        <section className="section grid gap-3">
          <CopyKey value={entity.key} wrap />
          <dl className="grid grid-cols-2 gap-2">
            <Meta label={t('bots.journey.detail.stage')} value={stageName(playbook, entity.stageId)} />
            <Meta label={t('bots.journey.detail.inStageSince')} value={fmtDate(entity.stageEnteredAt, t.locale)} />
            <Meta label={t('bots.journey.detail.origin')} value={t(`bots.journey.origin.${entity.origin}`)} />
            <Meta label={t('bots.journey.detail.created')} value={fmtDate(entity.createdAt, t.locale)} />
          </dl>
        </section>
        <section className="section grid grid-cols-[minmax(0,1fr)] gap-3">
          <Field id={`${id}-label`} label={t('bots.journey.detail.labelField')}>
            <input {...control('label')} maxLength={BOT_JOURNEY_LABEL_MAX} aria-invalid={draft.label.trim() === ''} />
          </Field>
          <div className="grid grid-cols-2 gap-2">
            <Field id={`${id}-stageId`} label={t('bots.journey.detail.stage')}>
              <select {...control('stageId')}>
                {!stages.some((stage) => stage.id === draft.stageId) && <option>{draft.stageId}</option>}
                {stages.map((stage) => (
                  <option key={stage.id} value={stage.id}>
                    {stage.name}
                  </option>
                ))}
              </select>
            </Field>
            <Field id={`${id}-status`} label={t('bots.journey.detail.status')}>
              <select {...control('status')}>
                {BOT_JOURNEY_STATUSES.map((status) => (
                  <option key={status} value={status}>
                    {t(`bots.journey.status.${status}`)}
                  </option>
                ))}
              </select>
            </Field>
          </div>
          {isOptedOut && draft.status !== 'opted_out' && (
            <p className="warn" role="status">
              {t('bots.journey.detail.reopenWarning')}
            </p>
          )}
          {!isOptedOut && <ClosedAddresses entity={entity} />}
          <Field
            id={`${id}-nextActionAt`}
            label={t('bots.journey.detail.nextActionAt')}
            hint={t('bots.journey.detail.nextHint')}
          >
            <div className="row wrap">
              <input
                {...control('nextActionAt')}
                type="datetime-local"
                className="input input-compact min-w-48 flex-1"
              />
              <Button disabled={draft.nextActionAt === ''} onClick={() => change({ nextActionAt: '' })}>
                {t('bots.journey.detail.nextClear')}
              </Button>
            </div>
          </Field>
          {playbook && playbook.fields.length > 0 && (
            <fieldset className="grid min-w-0 gap-3">
              <legend className="label mb-1.5">{t('bots.journey.detail.fields')}</legend>
              {playbook.fields.map(({ key, label }) => (
                <Field key={key} id={`${id}-field-${key}`} label={label}>
                  <input
                    id={`${id}-field-${key}`}
                    className="input input-compact"
                    maxLength={BOT_JOURNEY_FIELD_VALUE_MAX}
                    value={draft.fields[key] ?? ''}
                    onChange={({ target: { value } }) => write(key, value)}
                  />
                </Field>
              ))}
            </fieldset>
          )}
          <Field
            id={`${id}-notes`}
            label={t('bots.journey.detail.notes')}
            aside={
              <span className="count">
                {draft.notes.length}/{BOT_JOURNEY_NOTES_MAX}
              </span>
            }
          >
            <textarea {...control('notes')} rows={3} maxLength={BOT_JOURNEY_NOTES_MAX} />
          </Field>
        </section>
        <Timeline entity={entity} playbook={playbook} />
      </div>
      <footer className="panel-foot row flex-wrap-reverse gap-1.5">
        <Button variant="primary" type="submit" disabled={!canSave}>
          {t('bots.journey.detail.save')}
        </Button>
        {patch && <CancelButton disabled={busy} form={kept} />}
        <Button variant="outline" disabled={busy || isOptedOut} onClick={() => void onSave({ status: 'opted_out' })}>
          <Ban className="icon" />
          {t('bots.journey.detail.optOut')}
        </Button>
        <Button className="ml-auto" disabled={busy} onClick={onDelete}>
          {t('bots.journey.detail.delete')}
        </Button>
      </footer>
    </form>
  );
}

/** Whoever may be contacted may share an address with somebody who has opted out. */
function ClosedAddresses({ entity: { fields, scheduleId } }: Pick<CardProps, 'entity'>) {
  const t = useText();
  const revision = useScheduleRevision('journey.updated', scheduleId); // they may be allowed, or closed, elsewhere
  const addresses = Object.values(fields).flatMap((value) => (value.includes('@') ? [value.toLowerCase()] : []));
  const { data } = useQuery(addresses.join('\n') || null, () => evu.bots.optOuts(addresses), revision);
  const names = data?.optedOut.join(', ');
  return names ? <p className="warn">{t('bots.journey.detail.staysClosed', { names })}</p> : null;
}

function Timeline({ entity: { timeline, compacted }, playbook }: CardProps) {
  const t = useText();
  return (
    <section className="section">
      <h3 className="label">{t('bots.journey.timeline.title')}</h3>
      {timeline.length === 0 && <p className="dim">{t('bots.journey.timeline.empty')}</p>}
      <ol className="grid grid-cols-[minmax(0,1fr)] gap-3 wrap-anywhere">
        {timeline
          .map((event, index) => (
            <li key={index}>
              <p className="row">
                <b className="ink flex-none font-medium">{t(`bots.journey.event.${event.type}`)}</b>
                <Badge className="cut ml-auto block">{stageName(playbook, event.stageId)}</Badge>
              </p>
              <p className="dim text-11">
                {event.by === 'user'
                  ? t('bots.journey.timeline.byUser')
                  : event.runNumber > 0
                    ? t('bots.journey.timeline.byBotRun', { n: event.runNumber })
                    : t('bots.journey.timeline.byBot')}
                {' · '}
                <time>{fmtDate(event.at, t.locale)}</time>
              </p>
              <p className="whitespace-pre-wrap">{eventText(t, event, playbook)}</p>
              {event.outcome && <p className="dim">{t('bots.journey.timeline.outcome', { outcome: event.outcome })}</p>}
            </li>
          ))
          .toReversed()}
        {compacted && <li className="dim">{t('bots.journey.timeline.compacted', { count: compacted.count })}</li>}
      </ol>
    </section>
  );
}
