/** Reading, changing and adding one fact. */
import {
  BOT_HARNESS_FACT_KINDS,
  BOT_HARNESS_FACT_MAX_CHARS,
  type BotHarnessFact,
  type BotHarnessFactKind,
  type BotHarnessFactPatch,
} from '@halvek/shared/domain/bot/harness';
import { Pencil, Pin, PinOff, Plus, Trash2, X } from 'lucide-react';
import { type SubmitEvent, useId, useState } from 'react';
import { Button, CancelButton, Field, fmtDate, IconButton, useReturnFocus } from '../../kit/index.ts';
import { useForm } from '../../store/drafts.ts';
import { Meta } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { KIND_COLOR } from './layout.ts';

function KindSelect({ value, onChange }: { value: BotHarnessFactKind; onChange: (kind: BotHarnessFactKind) => void }) {
  const t = useText();
  return (
    <select
      className="input input-compact w-36 flex-none"
      aria-label={t('bots.harness.fact.kind')}
      value={value}
      onChange={({ target }) => onChange(target.value as BotHarnessFactKind)}
    >
      {BOT_HARNESS_FACT_KINDS.map((kind) => (
        <option key={kind} value={kind}>
          {t(`bots.harness.kind.${kind}`)}
        </option>
      ))}
    </select>
  );
}

function Counter({ text }: { text: string }) {
  return (
    <span className="count">
      {text.trim().length}/{BOT_HARNESS_FACT_MAX_CHARS}
    </span>
  );
}

interface FactProps {
  /** Where its form is kept until it is saved. */
  place: string;
  fact: BotHarnessFact;
  busy: boolean;
  onSave: (patch: BotHarnessFactPatch) => Promise<boolean>;
  onClose: () => void;
}

export function FactDetails({ onDelete, ...props }: FactProps & { onDelete: () => void }) {
  const t = useText();
  useReturnFocus();
  const { fact, busy, onSave, onClose } = props;
  const [editing, setEditing] = useState(false);
  return (
    <section
      className="card fact-details"
      style={{ borderColor: KIND_COLOR[fact.kind] }}
      aria-label={t('bots.harness.fact.details')}
    >
      <div className="row items-start">
        {editing ? (
          <FactEditor {...props} onClose={() => setEditing(false)} />
        ) : (
          <p className="ink grow text-13 whitespace-pre-wrap wrap-anywhere">{fact.text}</p>
        )}
        <IconButton label={t('bots.harness.fact.close')} onClick={onClose}>
          <X className="icon" />
        </IconButton>
      </div>
      <dl className="metas">
        <Meta label={t('bots.harness.fact.kind')} value={t(`bots.harness.kind.${fact.kind}`)} />
        <Meta label={t('bots.harness.fact.origin')} value={t(`bots.harness.origin.${fact.origin}`)} />
        <Meta
          label={t('bots.harness.fact.learned')}
          value={fact.sourceRun > 0 ? t('bots.harness.fact.run', { n: fact.sourceRun }) : '—'}
        />
        <Meta label={t('bots.harness.fact.confirmations')} value={fact.confirmations} />
        <Meta label={t('bots.harness.fact.created')} value={fmtDate(fact.createdAt, t.locale)} />
        <Meta label={t('bots.harness.fact.updated')} value={fmtDate(fact.updatedAt, t.locale)} />
      </dl>
      {!editing && (
        <div className="row gap-1.5">
          <Button variant="outline" disabled={busy} onClick={() => void onSave({ pinned: !fact.pinned })}>
            {fact.pinned ? <PinOff className="icon" /> : <Pin className="icon" />}
            {t(fact.pinned ? 'bots.harness.fact.unpin' : 'bots.harness.fact.pin')}
          </Button>
          <Button variant="outline" disabled={busy} onClick={() => setEditing(true)}>
            <Pencil className="icon" />
            {t('bots.harness.fact.edit')}
          </Button>
          <Button className="ml-auto" disabled={busy} onClick={onDelete}>
            <Trash2 className="icon" />
            {t('bots.harness.fact.delete')}
          </Button>
        </div>
      )}
    </section>
  );
}

function FactEditor({ place, fact, busy, onSave, onClose }: FactProps) {
  const t = useText();
  const { form, change, ...kept } = useForm(place, { text: fact.text, kind: fact.kind }, ['text']);
  const { kind } = form;
  const text = form.text.trim();
  const save = async () => {
    const patch = { ...(text !== fact.text && { text }), ...(kind !== fact.kind && { kind }) };
    if (Object.keys(patch).length > 0 && !(await onSave(patch))) return;
    kept.forget();
    onClose();
  };
  return (
    <div className="grid grow gap-2">
      <textarea
        className="input"
        rows={3}
        autoFocus
        maxLength={BOT_HARNESS_FACT_MAX_CHARS}
        aria-label={t('bots.harness.fact.text')}
        value={form.text}
        onChange={({ target }) => change({ text: target.value })}
      />
      <div className="row">
        <KindSelect value={kind} onChange={(chosen) => change({ kind: chosen })} />
        <Counter text={text} />
        <span className="grow" />
        {kept.isChanged && <span className="dim text-11">{t('common.changed')}</span>}
        <CancelButton form={kept} onCancel={onClose} />
        <Button variant="primary" disabled={busy || text === ''} onClick={save}>
          {t('bots.harness.fact.save')}
        </Button>
      </div>
    </div>
  );
}

interface AddFactProps {
  place: string;
  busy: boolean;
  full: boolean;
  onAdd: (kind: BotHarnessFactKind, text: string) => Promise<boolean>;
}

const EMPTY = { kind: 'insight' as BotHarnessFactKind, text: '' };

export function AddFact({ place, busy, full, onAdd }: AddFactProps) {
  const t = useText();
  const id = useId();
  const { form, change } = useForm(place, EMPTY, ['text']);
  const { kind, text } = form;
  const isBlocked = busy || full || text.trim() === '';
  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    if (!isBlocked && (await onAdd(kind, text.trim()))) change({ text: '' });
  };
  return (
    <form onSubmit={submit}>
      <Field id={id} label={t('bots.harness.add.title')} aside={<Counter text={text} />}>
        <div className="row">
          <KindSelect value={kind} onChange={(chosen) => change({ kind: chosen })} />
          <input
            id={id}
            className="input input-compact"
            maxLength={BOT_HARNESS_FACT_MAX_CHARS}
            placeholder={t('bots.harness.add.placeholder')}
            value={text}
            onChange={({ target }) => change({ text: target.value })}
          />
          <Button
            variant="primary"
            type="submit"
            disabled={isBlocked}
            disabledReason={full ? t('bots.harness.add.full') : undefined}
          >
            <Plus className="icon" />
            {t('bots.harness.add.action')}
          </Button>
        </div>
      </Field>
    </form>
  );
}
