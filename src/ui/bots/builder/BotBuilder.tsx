import type { Bot } from '@halvek/shared/domain/bot/bot';
import { type FormEvent, useEffect, useState } from 'react';
import { BackButton, Button, ipcMessage, takeLostFocus } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useForm } from '../../store/drafts.ts';
import { BotCard } from '../gallery/BotCard.tsx';
import { DeleteBotDialog } from '../gallery/DeleteBotDialog.tsx';
import { blankProfile, type BotProfile, templateInput } from '../gallery/templates.ts';
import { cancelBuilder, guardedNav, openGallery, placeOfBuilder, type Prefill, useBots } from '../store/bots.ts';
import { createBot, upsertBot, useBot } from '../store/roster.ts';
import { openBotChat } from '../store/threads.ts';
import { useText } from '../texts.ts';
import { AdvancedSection } from './AdvancedSection.tsx';
import { CollaborationSection } from './CollaborationSection.tsx';
import { buildInput, type DraftErrors, edgeChanges, initialDraft, storedEdges, tooLong, validate } from './draft.ts';
import { BehaviorSection, IdentitySection } from './IdentitySections.tsx';

const profileFor = (prefill: Prefill | undefined): BotProfile =>
  prefill && 'template' in prefill ? templateInput(prefill.template) : blankProfile(prefill?.specialty);

/** The form for a new bot, or for `bot`. Nothing reaches the main process before it is saved. */
export function BotBuilder({ bot: edited, prefill }: { bot: Bot | undefined; prefill: Prefill | undefined }) {
  const t = useText();
  // When a bot was made but one of its edges was refused, the next save goes on with that bot.
  const [madeId, setMadeId] = useState<string>();
  const made = useBot(madeId);
  const bot = edited ?? made;
  const [initial] = useState(() => initialDraft(bot ?? profileFor(prefill), storedEdges(bot?.id, useApp.getState())));
  const place = placeOfBuilder({ botId: edited?.id ?? null, prefill });
  const { form: draft, isChanged: isDirty, change, forget } = useForm(place, initial);
  const [errors, setErrors] = useState<DraftErrors>({});
  const [saving, setSaving] = useState<'save' | 'chat' | null>(null);
  const [saveError, setSaveError] = useState<string | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  const input = buildInput(draft, bot ?? blankProfile());

  useEffect(() => {
    useBots.setState({ builderDirty: isDirty });
    return () => useBots.setState({ builderDirty: false });
  }, [isDirty]);

  const save = async (then: 'save' | 'chat') => {
    if (saving) return;
    const found = validate(
      draft,
      useApp.getState().bots.filter(({ id }) => id !== bot?.id),
    );
    setErrors(found);
    if (found.name || found.specialty)
      return document.getElementById(found.name ? 'bot-name' : 'bot-specialty')?.focus();
    const long = tooLong(draft);
    if (long.keyword ?? long.notFor ?? long.extra)
      return document.getElementById(long.keyword ? 'bot-keywords' : 'bot-not-for')?.focus();
    setSaving(then);
    setSaveError(null);
    try {
      const { id } = bot ? upsertBot((await evu.bots.update(bot.id, input)).bot) : await createBot(input);
      setMadeId(id);
      for (const { from, to, mode } of edgeChanges(id, draft, useApp.getState())) {
        await (mode ? evu.bots.setGrant(from, to, mode) : evu.bots.revokeGrant(from, to));
      }
      forget();
      if (then === 'chat') void openBotChat(id);
      else openGallery();
    } catch (error) {
      setSaveError(ipcMessage(error) || t('bots.builder.saveError'));
      setSaving(null);
    }
  };
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void save('save');
  };

  const preview = (
    <>
      <BotCard bot={{ ...input, id: bot?.id ?? 'draft', seeded: false, createdAt: 0, updatedAt: 0 }} />
      {input.description && (
        <p className="field-hint wrap-anywhere">
          {t('bots.builder.preview.seen')} “{input.description}”
        </p>
      )}
    </>
  );
  return (
    <section className="chat">
      <header className="chat-head">
        <BackButton label={t('bots.builder.back')} onClick={() => guardedNav(openGallery)} />
        <span className="faint">·</span>
        <h2 ref={takeLostFocus} tabIndex={-1} className="cut outline-none">
          {edited ? t('bots.builder.titleEdit', { name: edited.name }) : t('bots.builder.titleNew')}
        </h2>
        {isDirty && <span className="dim cut text-11">{t('common.changed')}</span>}
        <span className="grow" />
        <Button disabled={saving !== null} onClick={() => guardedNav(cancelBuilder)}>
          {t('bots.builder.cancel')}
        </Button>
        <Button variant="outline" disabled={saving !== null} onClick={() => save('save')}>
          {saving === 'save' && <i className="spinner" />}
          {t(saving === 'save' ? 'bots.builder.saving' : 'bots.builder.save')}
        </Button>
        <Button variant="primary" disabled={saving !== null} onClick={() => save('chat')}>
          {saving === 'chat' && <i className="spinner" />}
          {t('bots.builder.saveAndChat')}
        </Button>
      </header>
      {saveError && (
        <p className="banner banner-error" role="alert">
          {saveError}
        </p>
      )}
      <div className="page">
        <div className="builder">
          <form className="form min-w-0" onSubmit={onSubmit}>
            <IdentitySection
              draft={draft}
              change={change}
              errors={errors}
              flag={(more) => setErrors({ ...errors, ...more })}
            />
            <BehaviorSection draft={draft} change={change} />
            <CollaborationSection draft={draft} change={change} botId={bot?.id} />
            <AdvancedSection isChanged={isDirty} draft={draft} change={change} />
            {edited && (
              <div className="builder-section">
                <Button variant="danger" className="justify-self-start" onClick={() => setDeleting(true)}>
                  {t('bots.builder.delete')}
                </Button>
              </div>
            )}
            <details className="builder-below">
              <summary className="label">{t('bots.builder.preview.title')}</summary>
              <div className="mt-2 grid gap-2">{preview}</div>
            </details>
          </form>
          <aside className="builder-beside" aria-label={t('bots.builder.preview.title')}>
            <h3 className="label">{t('bots.builder.preview.title')}</h3>
            {preview}
          </aside>
        </div>
      </div>
      {isDeleting && edited && <DeleteBotDialog bot={edited} onClose={() => setDeleting(false)} />}
    </section>
  );
}
