import type { BrowserAnnotateState } from '@halvek/shared/domain/browserAnnotation';
import { ArrowLeft, ArrowRight, MessageSquarePlus, RotateCw } from 'lucide-react';
import { useRef, useState } from 'react';
import { Badge, Button, IconButton } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { isFreeFor } from './pageOfPane.ts';

interface BrowserToolbarProps {
  /** Absent until it is known. */
  state: BrowserAnnotateState | undefined;
  onHistory: (action: 'back' | 'forward' | 'reload') => void;
  /** Resolves to whether the page opened. */
  onNavigate: (url: string) => Promise<boolean>;
  onToggleAnnotate: (enabled: boolean) => void;
}

export function BrowserToolbar({ state, onHistory, onNavigate, onToggleAnnotate }: BrowserToolbarProps) {
  const t = useText();
  const count = state?.annotations.length ?? 0;
  const isCommenting = state?.enabled ?? false;
  return (
    <div className="browser-bar">
      <IconButton small label={t('browser.back')} disabled={!state?.canGoBack} onClick={() => onHistory('back')}>
        <ArrowLeft className="icon icon-12" />
      </IconButton>
      <IconButton
        small
        label={t('browser.forward')}
        disabled={!state?.canGoForward}
        onClick={() => onHistory('forward')}
      >
        <ArrowRight className="icon icon-12" />
      </IconButton>
      <IconButton small label={t('browser.reload')} onClick={() => onHistory('reload')}>
        <RotateCw className="icon icon-12" />
      </IconButton>
      <AddressField url={state?.url ?? ''} onNavigate={onNavigate} />
      <Button
        size="xs"
        className="comment-switch"
        aria-pressed={isCommenting}
        title={t('browser.annotateHint')}
        onClick={() => onToggleAnnotate(!isCommenting)}
      >
        <MessageSquarePlus className="icon icon-12" />
        <span className="drop-narrow">{t(isCommenting ? 'browser.annotating' : 'browser.annotate')}</span>
      </Button>
      <Badge accent={count > 0 ? 'var(--accent)' : undefined} title={t('browser.countLabel', { count })}>
        <span aria-hidden>{count}</span>
        <span className="hidden-text">{t('browser.countLabel', { count })}</span>
      </Badge>
    </div>
  );
}

/** Follows the page, except while an address is being typed. */
function AddressField({ url, onNavigate }: { url: string; onNavigate: (url: string) => Promise<boolean> }) {
  const t = useText();
  const field = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const go = async () => {
    const address = typed?.trim();
    if (!address) return;
    setBusy(true);
    const opened = await onNavigate(address);
    setBusy(false);
    // A server that does not answer takes minutes, and the person can be typing into a terminal by then.
    const bar = field.current?.parentElement;
    const isHere = bar && (bar.contains(document.activeElement) || isFreeFor(bar.parentElement!));
    if (opened || !isHere) setTyped(null);
    else requestAnimationFrame(() => field.current?.focus()); // to mend the address, which stays
  };
  return (
    <input
      ref={field}
      className="input"
      aria-label={t('browser.urlLabel')}
      placeholder={t('browser.urlPlaceholder')}
      spellCheck={false}
      autoCapitalize="off"
      autoCorrect="off"
      disabled={isBusy}
      value={typed ?? url}
      onFocus={(event) => {
        setTyped((before) => before ?? url);
        event.target.select();
      }}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={() => isBusy || setTyped(null)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) void go();
      }}
    />
  );
}
