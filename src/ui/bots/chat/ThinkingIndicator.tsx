import { useState } from 'react';
import { useTicker } from '../../kit/index.ts';
import { useBot } from '../store/roster.ts';
import { useText } from '../texts.ts';
import { toolWords } from '../toolWords.ts';
import type { ThinkingPhase } from './thread.ts';

const THINKING_GLYPHS = '·✢✳✶✻✽✻✶✳✢';
const THINKING_VERBS = ['thinking', 'pondering', 'analyzing', 'working'] as const;
const GLYPH_MS = 120;
const VERB_MS = 2500;

/** Closes a turn that is still running: what it waits for, and since when. */
export function ThinkingIndicator({ phase: told, startedAt }: { phase: ThinkingPhase; startedAt: number | undefined }) {
  const t = useText();
  const [isStill] = useState(() => matchMedia('(prefers-reduced-motion: reduce)').matches);
  const [shownAt] = useState(Date.now);
  // While words come, they are the sign of life; each further drawing would only slow them.
  const moves = !isStill && told.kind !== 'writing';
  const now = useTicker(moves ? GLYPH_MS : 1000);
  const retryAt = told.kind === 'retrying' ? told.at : null;
  const phase: ThinkingPhase = retryAt !== null && retryAt <= now ? { kind: 'thinking' } : told; // it is asked again
  const step = (ms: number, count: number) => Math.floor((now - shownAt) / ms) % count;
  const name = useBot('botId' in phase ? phase.botId : null)?.name ?? '—';
  const words = () => {
    if (phase.kind === 'tool') return toolWords(t, phase.tool);
    return phase.kind === 'thinking' ? t('bots.thinking.verb.thinking') : t(`bots.thinking.${phase.kind}`, { name });
  };
  const said = words();
  const verb = THINKING_VERBS[step(VERB_MS, THINKING_VERBS.length)];
  const shown = () => {
    if (phase.kind === 'thinking' && moves && verb) return t(`bots.thinking.verb.${verb}`);
    if (phase.kind !== 'retrying' || retryAt === null) return said;
    return t('bots.thinking.retryingIn', { seconds: Math.ceil((retryAt - now) / 1000) });
  };
  const isYours = ['login', 'access', 'approval'].includes(phase.kind);
  return (
    <p className="thinking">
      <span className={`${isYours ? 'warn' : 'accent'} mono w-3 text-center`} aria-hidden>
        {moves ? THINKING_GLYPHS[step(GLYPH_MS, THINKING_GLYPHS.length)] : '✻'}
      </span>
      <span className={isYours ? 'warn' : ''} aria-hidden>
        {shown()}
      </span>
      {startedAt !== undefined && (
        <span className="num faint" aria-hidden>
          {t('bots.thinking.elapsed', { seconds: Math.max(0, Math.floor((now - startedAt) / 1000)) })}
        </span>
      )}
      <span className="hidden-text" role="status">
        {said}
      </span>
    </p>
  );
}
