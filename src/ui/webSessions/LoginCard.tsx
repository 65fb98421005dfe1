import type { WebAccount } from '@halvek/shared/domain/web/account';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import { Globe } from 'lucide-react';
import { BotAvatar } from '../bots/BotAvatar.tsx';
import { StatusBadge } from '../bots/delegation/StatusBadge.tsx';
import { useIsNextCard } from '../bots/store/waits.ts';
import { useText } from '../bots/texts.ts';
import { Button, Problem, useAction } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { cancelLogin, confirmLogin, openBrowser } from './actions.ts';

const STATUS_WORD = {
  pending: 'awaiting',
  browser_open: 'awaiting',
  confirmed: 'answered',
  canceled: 'stopped',
  expired: 'stopped',
} as const;

/**
 * A bot's request that the person signs in, or lets it use an account: in its thread, and among the accounts. Of several,
 * only the next one has a filled button.
 */
export function ConnectedLoginCard({ requestId, isNext }: { requestId: string; isNext?: boolean }) {
  const t = useText();
  const request = useApp((state) => state.webLoginRequests.find(({ id }) => id === requestId));
  const account = useApp((state) => state.webAccounts.find(({ id }) => id === request?.accountId));
  const bot = useApp((state) => state.bots.find(({ id }) => id === request?.botId));
  const isNextOfChat = useIsNextCard(requestId);
  if (!request) return null;
  const { status, kind, resolvedBy } = request;
  const words = { name: bot?.name ?? '—', label: account?.label ?? '—', site: account?.site ?? '—' };
  const title = t(kind === 'approval' ? 'webSessions.approval.title' : 'webSessions.login.cardTitle', words);
  const isSettled = isWebLoginTerminal(status);
  const wasAllowed = kind === 'approval' && status === 'confirmed'; // nobody signed in for that
  const isTakenBack = status === 'expired' || (status === 'canceled' && resolvedBy === 'system');
  return (
    <div
      className={`hop ${isSettled ? '' : 'hop-ask'}`}
      role="group"
      aria-label={`${title} — ${t(`bots.delegation.status.${STATUS_WORD[status]}`)}`}
    >
      <div className="hop-head">
        <BotAvatar bot={bot} size={20} />
        <b className="cut ink font-medium" title={words.name}>
          {isSettled ? words.name : title}
        </b>
        {status !== 'confirmed' && <StatusBadge status={STATUS_WORD[status]} />}
        <span className="dim flex-1">
          {isTakenBack && `${words.label} · `}
          {status !== 'pending' &&
            status !== 'browser_open' &&
            t(
              wasAllowed ? 'webSessions.approval.allowed' : `webSessions.login.${isTakenBack ? 'expired' : status}`,
              words,
            )}
        </span>
      </div>
      {!isSettled && <OpenRequest request={request} account={account} words={words} isNext={isNext ?? isNextOfChat} />}
      {status === 'confirmed' && account?.durability === 'session-only' && (
        <div className="hop-body gap-0.5">
          <b className="warn font-medium">{t('webSessions.login.sessionOnlyTitle')}</b>
          <p>{t('webSessions.login.sessionOnlyBody', words)}</p>
        </div>
      )}
    </div>
  );
}

interface OpenRequestProps {
  request: WebLoginRequest;
  account: WebAccount | undefined;
  words: { name: string; label: string; site: string };
  isNext: boolean;
}

function OpenRequest({ request: { id, accountId, kind, status, reason }, account, words, isNext }: OpenRequestProps) {
  const t = useText();
  const { busy, error, run } = useAction();
  const isApproval = kind === 'approval';
  const isWaiting = status === 'browser_open';
  const open = () => void run(() => openBrowser(accountId, id));
  const confirm = () => void run(() => confirmLogin(id));
  return (
    <div className="hop-body gap-1.5">
      <p className="row wrap ink gap-y-0">
        <Globe className="icon dim" />
        {words.label}
        <span className="dim font-mono">{account?.site}</span>
      </p>
      {reason && <p className="ink">{t('webSessions.login.reason', { reason })}</p>}
      <p className="dim">
        {t(account?.actionsAllowed ? 'webSessions.approval.mayAct' : 'webSessions.approval.mayRead', words)}
      </p>
      {isWaiting && (
        <p className="row">
          <i className="spinner" />
          {t('webSessions.login.waiting')} {t('webSessions.login.waitingHint')}
        </p>
      )}
      <Problem>{error}</Problem>
      <div className="row wrap mt-1">
        <Button
          variant={isNext ? 'primary' : 'outline'}
          disabled={busy}
          onClick={isApproval || isWaiting ? confirm : open}
        >
          {busy && <i className="spinner" />}
          {isApproval
            ? t('webSessions.approval.confirm', words)
            : t(isWaiting ? 'webSessions.login.done' : 'webSessions.login.open')}
        </Button>
        {!isApproval && isWaiting && (
          <Button disabled={busy} onClick={open}>
            {t('webSessions.login.show')}
          </Button>
        )}
        <Button disabled={busy} onClick={() => void run(() => cancelLogin(id))}>
          {t('webSessions.login.cancel')}
        </Button>
      </div>
    </div>
  );
}
