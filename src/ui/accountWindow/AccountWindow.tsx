import type { AccountWindowState } from '@halvek/shared/ipc/accountWindow';
import { ArrowLeft, RotateCw, ShieldCheck } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { call, on } from '../../runtime/page/bridge.ts';
import { PageDownloads } from '../cockpit/browser/PageDownloads.tsx';
import { PageQuestionBar } from '../cockpit/browser/PageQuestionBar.tsx';
import { WindowButtons } from '../frame/titleBar/TitleBar.tsx';
import { IconButton } from '../kit/IconButton.tsx';
import { isMac } from '../kit/platform.ts';
import { setLocale, useText } from '../texts.ts';

/** The frame around the page of a web account. The main process lays that page over the hole. */
export default function AccountWindow() {
  const [state, setState] = useState<AccountWindowState | null>(null);
  const hole = useRef<HTMLDivElement>(null);
  const t = useText();

  useEffect(() => {
    const show = (now: AccountWindowState) => {
      setLocale(now.locale);
      document.title = now.label; // after the app's name, which the browser writes
      setState(now);
    };
    void call('accountWindow:state').then(show);
    return on('accountWindow:state', show);
  }, []);

  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      void call('accountWindow:place', entry!.target.getBoundingClientRect());
    });
    observer.observe(hole.current!);
    return () => observer.disconnect();
  }, []);

  const question = state?.question;
  return (
    <div className="flex h-screen flex-col">
      <header className="titlebar" style={{ paddingLeft: isMac ? 78 : 12 }}>
        <div className="flex min-w-0 grow items-center gap-[8px] pr-[12px]">
          {state?.isRecording ? (
            <i className="size-[8px] flex-none rounded-full bg-error" />
          ) : (
            <ShieldCheck className="icon online flex-none" />
          )}
          <span className="cut max-w-[30%] font-medium">{state?.label}</span>
          <IconButton
            label={t('browser.back')}
            disabled={!state?.canGoBack}
            onClick={() => void call('accountWindow:move', 'back')}
          >
            <ArrowLeft className="icon" />
          </IconButton>
          <IconButton label={t('browser.reload')} onClick={() => void call('accountWindow:move', 'reload')}>
            <RotateCw className="icon" />
          </IconButton>
          {state && <Address url={state.url} />}
        </div>
        <WindowButtons />
      </header>
      {question && (
        <PageQuestionBar
          key={question.id}
          question={question}
          onAnswer={(accept, text) => call('accountWindow:answer', { questionId: question.id, accept, text })}
        />
      )}
      <div ref={hole} className="min-h-0 grow" />
      {state && (
        <PageDownloads
          downloads={state.downloads}
          onAction={(id, action) => void call('accountWindow:download', { id, action })}
        />
      )}
    </div>
  );
}

/** People type their password by what this says: the host is never cut, and no user name stands before it. */
function Address({ url }: { url: string }) {
  const parsed = URL.parse(url);
  if (!parsed?.host) return null;
  return (
    <span className="flex min-w-min flex-1 font-mono text-[12px]">
      <span className="flex-none whitespace-nowrap">{parsed.origin}</span>
      <span className="cut faint w-0 grow">{parsed.pathname + parsed.search}</span>
    </span>
  );
}
