import { effortSupportFor } from '@halvek/adapters/specs';
import type { Effort } from '@halvek/shared/domain/adapter';
import { formatTokens } from '@halvek/shared/domain/economy';
import { modelContextWindow, paneContextLimitFor } from '@halvek/shared/domain/modelCatalog';
import type { Pane } from '@halvek/shared/domain/pane';
import { useEffect, useRef, useState } from 'react';
import { ipcMessage, useDismiss } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { contextTone, folderName } from './paneFacts.ts';

export function PaneFooter({ pane }: { pane: Pane }) {
  const t = useText();
  const isAgent = pane.adapter !== 'shell' && pane.adapter !== 'browser';
  /** A maestro or the assistant is told its effort by the app, if any, and would take a new one for a message. */
  const hasTerminal = pane.engine !== 'maestro' && pane.engine !== 'halvek';
  return (
    <footer className="pane-foot">
      <span className="cut pane-model" title={pane.model}>
        {pane.model}
      </span>
      <span className="cut" title={pane.cwd}>
        · cwd:{folderName(pane.cwd)}
      </span>
      <span className="drop-narrow">
        · {t('pane.turn')}:{pane.metrics.turns}
      </span>
      <Context pane={pane} />
      <span className="grow" />
      <span className="leave-by-key">{t('pane.leaveByKey')}</span>
      {isAgent && pane.bypassPermissions && (
        <span className="only-widest">
          <span className="accent">▸▸</span> {t('pane.bypass')}
        </span>
      )}
      {pane.adapter !== 'browser' && hasTerminal && <EffortControl pane={pane} />}
    </footer>
  );
}

function Context({ pane: { model, metrics } }: { pane: Pane }) {
  const t = useText();
  const window = useApp((state) => modelContextWindow(model, state.modelWindows));
  const limit = useApp((state) =>
    paneContextLimitFor(model, state.settings?.paneContextLimit ?? null, state.modelWindows),
  );
  if (metrics.contextTokens === 0) return null;
  return (
    <span className={`drop-narrow ${contextTone(metrics.contextTokens, limit)}`} title={t('pane.contextHint')}>
      · {t('pane.context')}:{formatTokens(metrics.contextTokens)}
      {window !== null && `/${formatTokens(window)}`}
    </span>
  );
}

const EFFORT_GLYPH: Readonly<Record<Effort, string>> = { low: '◔', medium: '◑', high: '◕' };
const EFFORT_LEVELS: readonly Effort[] = ['low', 'medium', 'high'];
const EFFORT_HINT_MS = 4_000;
const EFFORT_HINT = { nextPane: 'pane.effortAppliesNextPane', deferred: 'pane.effortDeferred' } as const;

function EffortControl({ pane: { id, adapter, effort } }: { pane: Pane }) {
  const t = useText();
  const [isOpen, setOpen] = useState(false);
  const [hint, setHint] = useState<string | null>(null);
  const levels = useRef<HTMLSpanElement>(null);
  useDismiss(levels, isOpen, () => setOpen(false));
  useEffect(() => {
    if (!hint) return;
    const timer = setTimeout(() => setHint(null), EFFORT_HINT_MS);
    return () => clearTimeout(timer);
  }, [hint]);

  const choose = async (level: Effort) => {
    setOpen(false);
    try {
      const answer = await evu.pane.setEffort(id, level);
      if (answer.case === 'nextPane' || answer.case === 'deferred') setHint(t(EFFORT_HINT[answer.case]));
    } catch (error) {
      setHint(ipcMessage(error));
    }
  };

  if (hint) {
    return (
      <span className="cut warn" role="status" title={hint}>
        {hint}
      </span>
    );
  }
  if (isOpen) {
    return (
      <span ref={levels} className="effort-levels" role="group" aria-label={t('pane.effort')}>
        {EFFORT_LEVELS.map((level) => (
          <button
            key={level}
            type="button"
            autoFocus={level === effort}
            aria-pressed={level === effort}
            onClick={() => void choose(level)}
          >
            {level}
          </button>
        ))}
      </span>
    );
  }
  if (effortSupportFor(adapter) === 'none') {
    return (
      <span title={t('pane.effortUnsupported')}>
        —<span className="only-widest"> {t('pane.effortUnsupported')}</span>
      </span>
    );
  }
  return (
    <button type="button" onClick={() => setOpen(true)}>
      <span className="glyph">{EFFORT_GLYPH[effort] ?? EFFORT_GLYPH.low}</span> {effort} / {t('pane.effort')}
    </button>
  );
}
