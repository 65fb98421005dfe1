import type { WebAccount } from '@halvek/shared/domain/web/account';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import { Ban, Check, CircleHelp, Clock, Ellipsis, LogOut, Pencil, RefreshCw, Trash2 } from 'lucide-react';
import { ago, Badge, Button, MenuButton, MenuItem, Problem, Switch, useAction } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { checkAccount, judgeCheck, openBrowser, updateAccount } from './actions.ts';
import { CheckResult } from './CheckResult.tsx';
import { Grants, useBotName } from './Grants.tsx';
import { useWebSessions } from './store.ts';

const STATUS_LOOK = {
  unknown: ['idle', CircleHelp],
  active: ['accent', Check],
  sessionOnly: ['warn', Clock],
  expired: ['warn', LogOut],
  revoked: ['idle', Ban],
} as const;

const lookOf = ({ status, durability }: WebAccount) =>
  status === 'active' && durability === 'session-only' ? 'sessionOnly' : status;

interface AccountCardProps {
  account: WebAccount;
  now: number;
  onEdit: () => void;
  onRemove: () => void;
}

export function AccountCard({ account, now, onEdit, onRemove }: AccountCardProps) {
  const t = useText();
  const { id, label, status, actionsAllowed } = account;
  const probe = useWebSessions(({ probes }) => probes[id]);
  const isChecking = useWebSessions(({ checking }) => checking[id]);
  const wasOpened = useWebSessions(({ opened }) => opened[id]);
  /** Also after a restart, or once the chat is cleared that asked for it. A request that is open has its own button. */
  const hasWindow = useApp(
    ({ panes, webLoginRequests }) =>
      panes.some(({ webAccountId, closedAt }) => webAccountId === id && closedAt === null) &&
      !webLoginRequests.some(({ accountId, status }) => accountId === id && !isWebLoginTerminal(status)),
  );
  const availability = useWebSessions((state) => state.availability);
  const hasWorkspace = useApp((state) => state.activeWorkspaceId !== null);
  // A check can take long, and mustn't keep the person from switching the bots off meanwhile.
  const visit = useAction();
  const change = useAction();
  const inTurn = (action: typeof visit) => (work: () => Promise<void>) => {
    for (const { clearError } of [visit, change]) clearError();
    void action.run(work);
  };
  const obstacle = availability !== 'ok' ? availability : hasWorkspace ? undefined : 'noWindow';
  const blocked = obstacle && t(`webSessions.error.${obstacle}`);

  const isSignedIn = status === 'active';
  const saysSignedIn = !isSignedIn && (wasOpened || hasWindow) && !probe;

  return (
    <article className="card account" aria-label={t('webSessions.card.open', { label })}>
      <header className="row items-start">
        <div className="min-w-0 grow">
          <h3 className="cut ink text-13 font-medium" title={label}>
            {label}
          </h3>
          <p className="dim font-mono text-11">{account.site}</p>
        </div>
        <MenuButton
          label={t('webSessions.card.menu', { label })}
          icon={<Ellipsis className="icon" />}
          menuClassName="w-52"
        >
          <MenuItem onClick={onEdit}>
            <Pencil className="icon" />
            <span className="cut">{t('webSessions.card.edit', { label })}</span>
          </MenuItem>
          <MenuItem className="text-error" onClick={onRemove}>
            <Trash2 className="icon" />
            {t('webSessions.card.remove')}
          </MenuItem>
        </MenuButton>
      </header>
      <Standing account={account} now={now} />
      <Grants account={account} run={inTurn(change)} />
      <label className="account-part row ink justify-between">
        {t('webSessions.card.act.title')}
        <Switch
          label={t('webSessions.card.act.title')}
          checked={actionsAllowed}
          disabled={change.busy}
          onChange={(on) => inTurn(change)(() => updateAccount(id, { actionsAllowed: on }))}
        />
      </label>
      <Problem>{visit.error ?? change.error}</Problem>
      {probe && (
        <CheckResult
          probe={probe}
          now={now}
          busy={visit.busy}
          onJudge={(signedIn) => inTurn(visit)(() => judgeCheck(id, signedIn))}
        />
      )}
      <footer className="row wrap mt-auto">
        {saysSignedIn && (
          <Button variant="primary" disabled={visit.busy} onClick={() => inTurn(visit)(() => judgeCheck(id, true))}>
            {t('webSessions.login.done')}
          </Button>
        )}
        <Button
          variant={isSignedIn || saysSignedIn ? 'outline' : 'primary'}
          disabledReason={blocked}
          onClick={() => inTurn(visit)(() => openBrowser(id))}
        >
          {t(isSignedIn || status === 'expired' ? 'webSessions.card.loginAgain' : 'webSessions.card.login')}
        </Button>
        <Button
          variant="outline"
          disabled={isChecking}
          disabledReason={blocked}
          onClick={() => inTurn(visit)(() => checkAccount(id))}
        >
          {isChecking ? <i className="spinner" /> : <RefreshCw className="icon" />}
          {t(isChecking ? 'webSessions.card.checking' : 'webSessions.card.check')}
        </Button>
      </footer>
    </article>
  );
}

function Standing({ account, now }: { account: WebAccount; now: number }) {
  const t = useText();
  const nameOf = useBotName();
  const { lastLoginAt, lastUsedAt, createdBy } = account;
  const look = lookOf(account);
  const [tone, Icon] = STATUS_LOOK[look];
  const since = (at: number | null) => ({ when: at === null ? '—' : ago(at, now, t.locale) });
  const history = [
    lastLoginAt !== null && t('webSessions.card.lastLogin', since(lastLoginAt)),
    lastUsedAt === null ? t('webSessions.card.neverUsed') : t('webSessions.card.lastUsed', since(lastUsedAt)),
    createdBy.kind === 'bot'
      ? t('webSessions.card.addedByBot', { name: nameOf(createdBy.botId) })
      : t('webSessions.card.addedByYou'),
  ];
  return (
    <div className="grid justify-items-start gap-1.5">
      <Badge accent={`var(--color-${tone})`}>
        <Icon className="icon" />
        {t(`webSessions.status.${look}`)}
      </Badge>
      <p>{t(`webSessions.status.${look}Hint`, since(lastUsedAt ?? lastLoginAt))}</p>
      <p className="dim text-11">{history.filter(Boolean).join(' · ')}</p>
    </div>
  );
}
