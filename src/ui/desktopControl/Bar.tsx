import { ChevronDown, ChevronRight, MousePointerClick, Square } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { type DesktopRun, expire, stopControl, useDesktopControl } from './store.ts';
import { actionLine, useText } from './texts.ts';

export function Bar() {
  const runs = useDesktopControl((state) => state.runs);
  useEffect(() => {
    const timer = setInterval(() => expire(Date.now()), 5000);
    return () => clearInterval(timer);
  }, []);
  return (
    <div className="desktop-bar" role="alert">
      {[...runs.values()].map((run) => (
        <RunRow key={run.runId} run={run} />
      ))}
    </div>
  );
}

function RunRow({ run }: { run: DesktopRun }) {
  const t = useText();
  const name = useApp((state) => state.bots.find(({ id }) => id === run.botId)?.name) ?? t('bots.desktop.aBot');
  const [isOpen, setOpen] = useState(false);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <div className="banner-warn">
      <div className="banner banner-warn">
        <span className="dot dot-8 pulse" aria-hidden />
        <MousePointerClick className="icon" aria-hidden />
        <b className="truncate">{t('bots.desktop.controlling', { name })}</b>
        <span className="desktop-action truncate">{actionLine(t, run.last)}</span>
        {run.count > 0 && (
          <Button size="xs" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            <Chevron className="icon" aria-hidden />
            {t('bots.desktop.trail', { count: run.count })}
          </Button>
        )}
        <Button
          size="xs"
          variant="danger"
          title={t('bots.desktop.stopHint')}
          disabled={run.stopping}
          onClick={() => stopControl(run.runId)}
        >
          <Square className="icon fill-current" aria-hidden />
          {t(run.stopping ? 'bots.desktop.stopping' : 'bots.desktop.stop')}
        </Button>
      </div>
      {isOpen && (
        <ol
          className="desktop-trail"
          ref={(list) => list?.scrollTo(0, list.scrollHeight)} // at each new action: the latest stays in view
        >
          {run.trail.map(({ at, action, ok, target, via, ovix }, place) => (
            <li key={run.count - run.trail.length + place}>
              <time>{new Date(at).toLocaleTimeString()}</time>
              <span className={ok ? 'text-ink' : 'text-warn'}>{t(`bots.desktop.action.${action}`)}</span>
              <span>{target}</span>
              <span>
                {t(`bots.desktop.via.${via}`)}
                {ovix && ` (${ovix})`}
              </span>
            </li>
          ))}
        </ol>
      )}
    </div>
  );
}
