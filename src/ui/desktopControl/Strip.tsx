import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import { useLayoutEffect } from 'react';
import { createPortal } from 'react-dom';
import { Button } from '../kit/index.ts';
import { stopControl } from './store.ts';
import { actionLine, useText } from './texts.ts';

/** Drawn into the small window that stays above all others. */
export function Strip({ strip, into }: { strip: DesktopStrip; into: Window }) {
  const t = useText();
  useLayoutEffect(() => {
    for (const sheet of document.querySelectorAll('link[rel=stylesheet], style')) {
      const copy = sheet.cloneNode(true);
      if (sheet instanceof HTMLLinkElement) Object.assign(copy, { href: sheet.href }); // that window has no address
      into.document.head.append(copy);
    }
  }, [into]);
  const stop = () => {
    stopControl(strip.runId);
    into.close();
  };
  return createPortal(
    <div className="desktop-strip banner banner-warn" role="alert">
      <span className="dot dot-8 pulse" aria-hidden />
      <div className="grid min-w-0 flex-1">
        <b className="truncate">{t('bots.desktop.controlling', { name: strip.botName })}</b>
        <span className="desktop-action truncate">{actionLine(t, strip)}</span>
      </div>
      {/* Never in the keyboard's focus: a bot's Enter would press it. */}
      <Button variant="danger" tabIndex={-1} onMouseDown={(event) => event.preventDefault()} onClick={stop}>
        {t('bots.desktop.stop')}
      </Button>
    </div>,
    into.document.body,
  );
}
