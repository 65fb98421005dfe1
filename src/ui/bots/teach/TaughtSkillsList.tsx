import { BOT_TEACH_SKILL_NAME_MAX, type TaughtSkillSummary } from '@halvek/shared/domain/teach/skill';
import { Check, GraduationCap, Trash2 } from 'lucide-react';
import { type SubmitEvent, useId, useState } from 'react';
import { Button, ConfirmDialog, Dialog, Field, fmtDate, IconButton, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { forgetDraftsOf } from '../../store/drafts.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { NotLoaded } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { Part } from './fields.tsx';
import { explained, useTaughtSkills } from './teachCalls.ts';

interface TaughtSkillsListProps {
  /** It has just come of a recording. */
  savedId: string | null;
  onOpen: (skillId: string) => void;
  onTeach: () => void;
}

export function TaughtSkillsList({ savedId, onOpen, onTeach }: TaughtSkillsListProps) {
  const t = useText();
  const { data: skills, error, reload } = useTaughtSkills();
  const saved = skills?.find(({ id }) => id === savedId);
  return (
    <Part title={t('bots.teach.list.title')} hint={t('bots.teach.list.subtitle')}>
      {saved && <SavedNotice skill={saved} />}
      {!skills && <NotLoaded loading={t('common.loading')} failure={error && error.message} onRetry={reload} />}
      {skills?.length === 0 && (
        <div className="empty py-12">
          <GraduationCap className="icon" />
          <b>{t('bots.teach.list.empty')}</b>
          <Button variant="outline" onClick={onTeach}>
            {t('bots.teach.entry')}
          </Button>
        </div>
      )}
      {skills?.map((skill) => (
        <SkillRow key={skill.id} skill={skill} onOpen={() => onOpen(skill.id)} onChanged={reload} />
      ))}
    </Part>
  );
}

/** With what is left to do before a bot can run it. */
function SavedNotice({ skill: { name, botIds, accountId } }: { skill: TaughtSkillSummary }) {
  const t = useText();
  const bots = useApp((state) => state.bots).filter(({ id }) => botIds.includes(id));
  const account = useApp((state) => state.webAccounts).find(({ id }) => id === accountId);
  const names = new Intl.ListFormat(t.locale, { type: 'disjunction' }).format(bots.map((bot) => bot.name));
  return (
    <p className="banner rounded-md" role="status">
      <Check className="icon accent" />
      <span>
        {t('bots.teach.saved.done', { name })}{' '}
        {account?.actionsAllowed === false && `${t('bots.teach.saved.letAct', { account: account.label })} `}
        {names ? t('bots.teach.saved.ask', { bots: names }) : t('bots.teach.saved.pickBots')}
      </span>
    </p>
  );
}

interface SkillProps {
  skill: TaughtSkillSummary;
  onChanged: () => void;
}

function SkillRow({ skill, onOpen, onChanged }: SkillProps & { onOpen: () => void }) {
  const t = useText();
  const { id, name, botIds } = skill;
  const bots = useApp((state) => state.bots).filter((bot) => botIds.includes(bot.id));
  const [dialog, setDialog] = useState<'rename' | 'delete' | null>(null);
  const close = () => setDialog(null);
  const facts = [
    skill.site,
    t('bots.teach.list.steps', { count: skill.stepCount }),
    t('bots.teach.list.params', { count: skill.params.length }),
    t('bots.teach.list.updated', { when: fmtDate(skill.updatedAt, t.locale) }),
  ];
  return (
    <article className="card grid-cols-[minmax(0,1fr)] gap-1.5 px-4 wrap-anywhere" aria-label={name}>
      <div className="row gap-1">
        <button type="button" className="cut ink mr-auto text-13 font-medium hover:underline" onClick={onOpen}>
          {name}
        </button>
        <Button onClick={() => setDialog('rename')}>{t('bots.teach.list.rename')}</Button>
        <Button onClick={onOpen}>{t('bots.teach.list.edit')}</Button>
        <IconButton danger label={t('bots.teach.list.deleteAria', { name })} onClick={() => setDialog('delete')}>
          <Trash2 className="icon" />
        </IconButton>
      </div>
      {skill.description && <p className="line-clamp-2">{skill.description}</p>}
      <p className="dim text-11">{facts.join(' · ')}</p>
      <p className="row wrap dim text-11">
        {t('bots.teach.list.usedBy')}
        {bots.map((bot) => (
          <span key={bot.id} className="row ink max-w-48 gap-1">
            <BotAvatar bot={bot} size={16} />
            <span className="cut">{bot.name}</span>
          </span>
        ))}
        {bots.length === 0 && <span className="warn">{t('bots.teach.list.noBots')}</span>}
      </p>
      {dialog === 'rename' && <RenameDialog skill={skill} onChanged={onChanged} onClose={close} />}
      {dialog === 'delete' && (
        <ConfirmDialog
          title={t('bots.teach.delete.title', { name })}
          confirm={t('bots.teach.delete.confirm')}
          cancel={t('bots.teach.cancel')}
          onConfirm={async () => {
            await explained(evu.bots.taughtSkillDelete(id));
            forgetDraftsOf(id);
            onChanged();
          }}
          onClose={close}
        >
          {t('bots.teach.delete.body')} {botIds.length > 0 && t('bots.teach.delete.bots', { count: botIds.length })}
        </ConfirmDialog>
      )}
    </article>
  );
}

function RenameDialog({ skill, onChanged, onClose }: SkillProps & { onClose: () => void }) {
  const t = useText();
  const id = useId();
  const { busy, error, run } = useAction();
  const [typed, setTyped] = useState(skill.name);
  const name = typed.trim();
  const canSave = !busy && name !== '' && name !== skill.name;
  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    if (canSave && (await run(() => explained(evu.bots.taughtSkillUpdate(skill.id, { name })).then(onChanged))))
      onClose();
  };
  const footer = (
    <>
      <Button disabled={busy} onClick={onClose}>
        {t('bots.teach.cancel')}
      </Button>
      <Button variant="primary" type="submit" form={id} disabled={!canSave}>
        {busy && <i className="spinner" />}
        {t('bots.teach.rename.save')}
      </Button>
    </>
  );
  return (
    <Dialog title={t('bots.teach.rename.title')} busy={busy} onClose={onClose} footer={footer}>
      <form id={id} onSubmit={submit}>
        <Field id={`${id}-name`} label={t('bots.teach.review.name')} error={error}>
          <input
            id={`${id}-name`}
            className="input"
            autoFocus
            maxLength={BOT_TEACH_SKILL_NAME_MAX}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
