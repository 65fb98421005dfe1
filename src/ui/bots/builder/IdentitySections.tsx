import { MAX_BOT_NAME, MAX_BOT_PERSONA } from '@halvek/shared/domain/bot/bot';
import { Plus } from 'lucide-react';
import { moveByArrowKeys } from '../../kit/arrowKeys.ts';
import { describedBy, Field } from '../../kit/index.ts';
import { BotAvatar, GLYPHS } from '../BotAvatar.tsx';
import { useText } from '../texts.ts';
import { type DraftErrors, type DraftProps, MAX_SPECIALTY } from './draft.ts';

const STARTERS = [
  ['friendly', "Be friendly and brief. Answer in the user's language."],
  ['careful', 'Be careful and detailed. Double-check facts before you answer.'],
  ['ask', 'Ask before acting: confirm the details with the user before doing anything with side effects.'],
] as const;

export function IdentitySection({
  draft,
  change,
  errors,
  flag,
}: DraftProps & { errors: DraftErrors; flag: (errors: DraftErrors) => void }) {
  const t = useText();
  const nameError = errors.name && t(`bots.builder.name.${errors.name}`);
  const specialtyError = errors.specialty && t('bots.builder.specialty.error');
  const hint = t('bots.builder.specialty.hint');
  return (
    <section className="builder-section">
      <h2>{t('bots.builder.section.identity')}</h2>
      <GlyphPicker draft={draft} change={change} />
      <Field id="bot-name" label={t('bots.builder.name.label')} error={nameError}>
        <input
          id="bot-name"
          className="input"
          value={draft.name}
          maxLength={MAX_BOT_NAME}
          placeholder={t('bots.builder.name.placeholder')}
          aria-invalid={Boolean(nameError)}
          aria-describedby={describedBy('bot-name', null, nameError)}
          onChange={(event) => {
            change({ name: event.target.value });
            if (errors.name) flag({ name: undefined }); // later, the form would shift under the pointer
          }}
          onBlur={() => flag({ name: draft.name.trim() ? undefined : 'error' })}
        />
      </Field>
      <Field
        id="bot-specialty"
        label={t('bots.builder.specialty.label')}
        hint={hint}
        error={specialtyError}
        aside={<Counter text={draft.specialty} max={MAX_SPECIALTY} />}
      >
        <textarea
          id="bot-specialty"
          className="input resize-none"
          rows={2}
          value={draft.specialty}
          maxLength={MAX_SPECIALTY}
          placeholder={t('bots.builder.specialty.placeholder')}
          aria-invalid={Boolean(specialtyError)}
          aria-describedby={describedBy('bot-specialty', hint, specialtyError)}
          onChange={(event) => {
            change({ specialty: event.target.value });
            if (errors.specialty) flag({ specialty: false });
          }}
          onBlur={() => flag({ specialty: !draft.specialty.trim() })}
        />
      </Field>
    </section>
  );
}

function GlyphPicker({ draft, change }: DraftProps) {
  const t = useText();
  const glyphs = Object.keys(GLYPHS) as (keyof typeof GLYPHS)[];
  const tabStop = glyphs.find((glyph) => glyph === draft.glyph) ?? glyphs[0];
  return (
    <div className="field">
      <span className="field-label">{t('bots.builder.glyph.label')}</span>
      <div
        className="row wrap"
        role="radiogroup"
        aria-label={t('bots.builder.glyph.label')}
        onKeyDown={(event) => moveByArrowKeys(event)?.click()}
      >
        {glyphs.map((glyph) => {
          const name = t(`bots.builder.glyph.names.${glyph}`);
          return (
            <button
              key={glyph}
              type="button"
              role="radio"
              className="avatar-choice"
              title={name}
              aria-label={t('bots.builder.glyph.option', { name })}
              aria-checked={glyph === draft.glyph}
              tabIndex={glyph === tabStop ? 0 : -1}
              onClick={() => change({ glyph })}
            >
              <BotAvatar glyph={glyph} ring={glyph === draft.glyph} />
            </button>
          );
        })}
      </div>
    </div>
  );
}

export function BehaviorSection({ draft: { persona }, change }: DraftProps) {
  const t = useText();
  const hint = t('bots.builder.instructions.hint');
  return (
    <section className="builder-section">
      <h2>{t('bots.builder.section.behavior')}</h2>
      <Field
        id="bot-persona"
        label={t('bots.builder.instructions.label')}
        hint={hint}
        aside={<Counter text={persona} max={MAX_BOT_PERSONA} />}
      >
        <div className="chips">
          {STARTERS.map(([key, text]) => (
            <button
              key={key}
              type="button"
              className="chip"
              onClick={() => change({ persona: persona.trim() ? `${persona.trimEnd()}\n${text}` : text })}
            >
              <Plus className="icon icon-12" />
              {t(`bots.builder.starter.${key}`)}
            </button>
          ))}
        </div>
        <textarea
          id="bot-persona"
          className="input"
          rows={6}
          value={persona}
          maxLength={MAX_BOT_PERSONA}
          placeholder={t('bots.builder.instructions.placeholder')}
          aria-describedby={describedBy('bot-persona', hint)}
          onChange={(event) => change({ persona: event.target.value })}
        />
      </Field>
    </section>
  );
}

/** Shows once the limit is near. */
function Counter({ text, max }: { text: string; max: number }) {
  const t = useText();
  return (
    text.length >= max * 0.8 && (
      <span className="count">{t('bots.builder.instructions.counter', { count: text.length, max })}</span>
    )
  );
}
