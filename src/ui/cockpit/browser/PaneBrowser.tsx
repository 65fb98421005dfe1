import type { BrowserAnnotateSendResult, BrowserAnnotateState } from '@halvek/shared/domain/browserAnnotation';
import { CircleAlert, CircleCheck, Globe, ShieldCheck, X } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { IconButton, ipcMessage, NativeHole, type ReportBounds } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { AnnotationsDrawer } from './AnnotationsDrawer.tsx';
import { BrowserToolbar } from './BrowserToolbar.tsx';
import { subscribeBrowser, useBrowser, useBrowserState } from './browserStore.ts';
import { isPageOf } from './pageOfPane.ts';
import { PageDownloads } from './PageDownloads.tsx';
import { PageQuestionBar } from './PageQuestionBar.tsx';
import { SendAnnotationsDialog } from './SendAnnotationsDialog.tsx';

interface PaneBrowserProps {
  paneId: string;
  workspaceId: string;
  missionId: string | null;
}

const SIDE_DRAWER_MIN_WIDTH = 640;
const NOTICE_MS = 6_000;

interface Notice {
  kind: 'error' | 'ok';
  text: string;
}

/** A web page. The page itself is laid over the hole by the main process. */
export function PaneBrowser({ paneId, workspaceId, missionId }: PaneBrowserProps) {
  const t = useText();
  const body = useRef<HTMLDivElement>(null);
  const state = useBrowserState(paneId);
  const accountId = useApp((state) => state.panes.find(({ id }) => id === paneId)?.webAccountId ?? null);
  const [isWide, setWide] = useState(true);
  const [isSending, setSending] = useState(false);
  const [notice, setNotice] = useState<Notice | null>(null);

  useEffect(() => {
    const release = subscribeBrowser();
    let isGone = false;
    evu.browser.state(paneId).then(
      (first) => isGone || useBrowser.getState().apply(first),
      () => {}, // the next push brings it
    );
    return () => {
      isGone = true;
      release();
      useBrowser.getState().drop(paneId);
    };
  }, [paneId]);

  useEffect(() => {
    // A press in the page is none in the pane.
    const follow = ({ target }: FocusEvent) =>
      isPageOf(body.current!, target as Element) && useApp.getState().focusPane(paneId);
    document.addEventListener('focusin', follow);
    return () => document.removeEventListener('focusin', follow);
  }, [paneId]);

  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      if (entry && entry.contentRect.width > 0) setWide(entry.contentRect.width >= SIDE_DRAWER_MIN_WIDTH);
    });
    observer.observe(body.current!);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    if (!notice) return;
    const timer = setTimeout(() => setNotice(null), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [notice]);

  const fail = (error: unknown) => setNotice({ kind: 'error', text: ipcMessage(error) });
  const apply = (request: Promise<BrowserAnnotateState>) => void request.then(useBrowser.getState().apply, fail);
  const report = useCallback<ReportBounds>(
    (bounds, visible) => void evu.browser.setBounds(paneId, bounds, visible).catch(() => {}), // a pane that just ended
    [paneId],
  );

  const navigate = async (url: string): Promise<boolean> => {
    setNotice(null);
    try {
      const { ok, message } = await evu.browser.navigate(paneId, url);
      if (!ok) setNotice({ kind: 'error', text: message ?? t('browser.errors.navigate') });
      return ok;
    } catch (error) {
      fail(error);
      return false;
    }
  };
  const sent = ({ delivered, missionId: id, count }: BrowserAnnotateSendResult, missionName: string | undefined) => {
    setSending(false);
    const text =
      delivered === 'newMission'
        ? t('browser.sentNew', { count })
        : t('browser.sentTo', { count, mission: missionName ?? id });
    setNotice({ kind: 'ok', text });
  };

  const annotations = state?.annotations ?? [];
  const isCommenting = state?.enabled ?? false;
  return (
    <div ref={body} className="pane-browser">
      <BrowserToolbar
        state={state}
        onHistory={(action) => void evu.browser.history(paneId, action).catch(fail)}
        onNavigate={navigate}
        onToggleAnnotate={(enabled) => apply(evu.browser.setAnnotateMode(paneId, enabled))}
      />
      {accountId !== null && <WebAccountBand accountId={accountId} />}
      {notice && (
        <div className={`browser-notice ${notice.kind === 'error' ? 'banner-error' : ''}`}>
          {notice.kind === 'error' ? <CircleAlert className="icon" /> : <CircleCheck className="icon online" />}
          <span className="grow" role={notice.kind === 'error' ? 'alert' : 'status'}>
            {notice.text}
          </span>
          <IconButton small label={t('common.close')} onClick={() => setNotice(null)}>
            <X className="icon icon-12" />
          </IconButton>
        </div>
      )}
      {state?.question && accountId === null && (
        <PageQuestionBar
          key={state.question.id}
          question={state.question}
          onAnswer={(accept, text) => evu.browser.answer(paneId, state.question!.id, accept, text).then(() => {}, fail)}
        />
      )}
      <div className={`browser-view ${isWide ? '' : 'is-stacked'}`}>
        {accountId === null ? (
          // Not before the pane is there, as after a start of the app: nobody would hear where its page belongs.
          <NativeHole report={report} visible={state !== undefined && !isSending} className="place-content-center">
            <Globe className="icon icon-16 faint" />
          </NativeHole>
        ) : (
          <p className="browser-hole faint place-content-center text-center">{t('browser.ownWindow')}</p>
        )}
        {(annotations.length > 0 || isCommenting) && (
          <AnnotationsDrawer
            annotations={annotations}
            enabled={isCommenting}
            layout={isWide ? 'side' : 'below'}
            onUpdate={(id, comment) => apply(evu.browser.updateAnnotation(paneId, id, comment))}
            onRemove={(id) => apply(evu.browser.removeAnnotation(paneId, id))}
            onClear={() => apply(evu.browser.clearAnnotations(paneId))}
            onSend={() => setSending(true)}
          />
        )}
      </div>
      {state && accountId === null && (
        <PageDownloads
          downloads={state.downloads}
          onAction={(id, action) => void evu.browser.download(paneId, id, action).catch(fail)}
        />
      )}
      {isSending && (
        <SendAnnotationsDialog
          paneId={paneId}
          workspaceId={workspaceId}
          paneMissionId={missionId}
          count={annotations.length}
          onClose={() => setSending(false)}
          onSent={sent}
        />
      )}
    </div>
  );
}

/** Tells that the page is signed in as the person. */
function WebAccountBand({ accountId }: { accountId: string }) {
  const t = useText();
  const account = useApp((state) => state.webAccounts.find(({ id }) => id === accountId));
  const title = account?.status === 'active' ? t('webSessions.pane.title', { label: account.label }) : account?.label;
  return (
    <div className="browser-notice" role="note">
      <ShieldCheck className="icon" />
      <span className="min-w-0 wrap-anywhere">
        {account
          ? `${title} · ${t('webSessions.pane.hint')}${account.status === 'active' ? '' : ` ${t('webSessions.pane.next')}`}`
          : t('webSessions.pane.accountGone')}
      </span>
    </div>
  );
}
