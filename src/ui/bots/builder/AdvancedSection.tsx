import { MAX_BOT_KEYWORD, MAX_BOT_NOT_FOR, MAX_BOT_NOT_FOR_LINES } from '@halvek/shared/domain/bot/bot';
import { botModelGroups } from '@halvek/shared/domain/bot/model';
import { imageCapabilityOf } from '@halvek/shared/domain/image';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { describedBy, Field, Toggle } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../texts.ts';
import { type BotDraft, type DraftProps, tooLong } from './draft.ts';

/** Stands in until the agent programs have been looked for. */
const USUAL_CLIS = [{ adapter: 'claude', installed: true, needsSetup: false }] as const;

export function AdvancedSection({ isChanged, ...props }: DraftProps & { isChanged: boolean }) {
  const t = useText();
  const { keyword, notFor, extra } = tooLong(props.draft);
  const hasError = Boolean(keyword ?? notFor ?? extra);
  const [wantsOpen, setOpen] = useState(hasError || isChanged); // it must not close while the error is being mended
  const isOpen = wantsOpen || hasError;
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section className="builder-section">
      <h2>
        <button
          type="button"
          className="row min-h-6 gap-1.5"
          aria-expanded={isOpen}
          onClick={() => setOpen(hasError || !isOpen)}
        >
          <Chevron className="icon" />
          {t('bots.builder.section.advanced')}
        </button>
      </h2>
      {isOpen && <AdvancedFields {...props} />}
    </section>
  );
}

const useModelGroups = (saved: string | null) => {
  const clis = useApp((state) => state.clis);
  useApp((state) => state.discoveredModels); // the groups are read from the catalogue, which these fill
  useEffect(() => {
    const { clis: known, setClis } = useApp.getState();
    if (known.length === 0) evu.app.detectClis().then(setClis, () => {}); // the usual ones are offered then
  }, []);
  return botModelGroups(clis.length > 0 ? clis : USUAL_CLIS, saved);
};

function AdvancedFields({ draft, change }: DraftProps) {
  const t = useText();
  const groups = useModelGroups(draft.model);
  const unavailable = t('bots.builder.model.unavailable');
  const long = tooLong(draft);
  const keywordError =
    long.keyword && t('bots.builder.capability.tooLong', { text: long.keyword, max: MAX_BOT_KEYWORD });
  const notForError = long.notFor
    ? t('bots.builder.capability.tooLong', { text: long.notFor, max: MAX_BOT_NOT_FOR })
    : long.extra && t('bots.builder.capability.notFor.tooMany', { text: long.extra, max: MAX_BOT_NOT_FOR_LINES });
  const imageModels = groups.flatMap(({ adapter, usable, models }) => {
    const capability = usable && imageCapabilityOf(adapter);
    if (!capability) return [];
    const suffix = capability.status === 'verified' ? '' : ` ${t('bots.builder.images.experimental')}`;
    return models.map(({ id, label }) => ({ id, label: label + suffix }));
  });
  const isListed = (id: string, models: { id: string }[]) => models.some((model) => model.id === id);
  return (
    <>
      <Field id="bot-model" label={t('bots.builder.model.label')} hint={t('bots.builder.model.hint')}>
        <select
          id="bot-model"
          className="input"
          aria-describedby="bot-model-hint"
          value={draft.model ?? ''}
          onChange={(event) => change({ model: event.target.value || null })}
        >
          <option value="">{t('bots.builder.model.auto')}</option>
          {groups.map(({ adapter, usable, models }) => (
            <optgroup key={adapter} label={t(`bots.builder.model.group.${adapter}`)}>
              {models.map(({ id, label }) => (
                <option key={id} value={id}>
                  {usable ? label : `${label} ${unavailable}`}
                </option>
              ))}
            </optgroup>
          ))}
          {draft.model &&
            !isListed(
              draft.model,
              groups.flatMap(({ models }) => models),
            ) && (
              <option value={draft.model}>
                {draft.model} {unavailable}
              </option>
            )}
        </select>
      </Field>
      <Toggle
        label={t('bots.builder.tools.web.label')}
        hint={t('bots.builder.tools.web.hint')}
        checked={draft.web}
        onChange={(web) => change({ web })}
      />
      <Field
        id="bot-accounts"
        label={t('bots.builder.tools.webAccounts.label')}
        hint={t('bots.builder.tools.webAccounts.hint')}
      >
        <select
          id="bot-accounts"
          className="input"
          aria-describedby="bot-accounts-hint"
          value={draft.webAccounts}
          onChange={(event) => change({ webAccounts: event.target.value as BotDraft['webAccounts'] })}
        >
          <option value="ask">{t('bots.builder.tools.webAccounts.ask')}</option>
          <option value="always">{t('bots.builder.edges.always')}</option>
        </select>
      </Field>
      <Toggle
        label={t('bots.builder.images.label')}
        hint={t('bots.builder.images.hint')}
        checked={draft.images}
        onChange={(images) => change({ images })}
      />
      {draft.images && (
        <Field id="bot-image-model" className="ml-12" label={t('bots.builder.images.model.label')}>
          {imageModels.length === 0 && <p className="warn text-11">{t('bots.builder.images.none')}</p>}
          <select
            id="bot-image-model"
            className="input"
            value={draft.imageModel ?? ''}
            onChange={(event) => change({ imageModel: event.target.value || null })}
          >
            <option value="">{t('bots.builder.images.model.auto')}</option>
            {imageModels.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
              </option>
            ))}
            {draft.imageModel && !isListed(draft.imageModel, imageModels) && <option>{draft.imageModel}</option>}
          </select>
        </Field>
      )}
      <Toggle
        label={t('bots.builder.desktop.label')}
        hint={t('bots.builder.desktop.hint')}
        checked={draft.desktop}
        onChange={(desktop) => change({ desktop })}
      />
      {draft.desktop && (
        <p className="warn ml-12 text-11" role="note">
          {t('bots.builder.desktop.warning')}
        </p>
      )}
      <Field
        id="bot-keywords"
        label={t('bots.builder.capability.keywords.label')}
        hint={t('bots.builder.capability.keywords.hint')}
        error={keywordError}
      >
        <input
          id="bot-keywords"
          className="input"
          aria-invalid={Boolean(keywordError)}
          aria-describedby={describedBy('bot-keywords', 'hint', keywordError)}
          value={draft.keywords}
          onChange={(event) => change({ keywords: event.target.value })}
        />
      </Field>
      <Field
        id="bot-not-for"
        label={t('bots.builder.capability.notFor.label')}
        hint={t('bots.builder.capability.notFor.hint')}
        error={notForError}
      >
        <textarea
          id="bot-not-for"
          className="input"
          rows={2}
          aria-invalid={Boolean(notForError)}
          aria-describedby={describedBy('bot-not-for', 'hint', notForError)}
          value={draft.notFor}
          onChange={(event) => change({ notFor: event.target.value })}
        />
      </Field>
    </>
  );
}
