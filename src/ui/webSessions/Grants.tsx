import type { WebAccount, WebAccountGrant } from '@halvek/shared/domain/web/account';
import { useState } from 'react';
import { Button, ConfirmDialog } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { allowBotAccess, revokeBotAccess } from './actions.ts';

export const useBotName = (): ((botId: string | null) => string) => {
  const bots = useApp((state) => state.bots);
  return (botId) => bots.find(({ id }) => id === botId)?.name ?? '—';
};

/** The bots that may use an account, and those that never may. */
export function Grants({ account, run }: { account: WebAccount; run: (work: () => Promise<void>) => unknown }) {
  const t = useText();
  const grants = useApp((state) => state.webAccountGrants).filter(({ accountId }) => accountId === account.id);
  const nameOf = useBotName();
  const [isAsking, setAsking] = useState(false);
  const count = grants.filter(({ mode }) => mode === 'always').length;
  const summary = grants.length > 0 ? t('webSessions.card.botsWithAccess', { count }) : t('webSessions.card.noBots');
  const revokeAll = t('webSessions.approval.revokeAll');
  const standing = ({ botId, mode }: WebAccountGrant) => (
    <>
      <span className="cut ink" title={nameOf(botId)}>
        {nameOf(botId)}
      </span>
      <span className={`mr-auto flex-none text-11 ${mode === 'always' ? 'accent' : 'warn'}`}>
        {t(mode === 'always' ? 'webSessions.approval.granted' : 'webSessions.approval.denied')}
      </span>
    </>
  );
  return (
    <div className="account-part">
      <p className="dim">{summary}</p>
      <ul>
        {grants.map((grant) => {
          const name = nameOf(grant.botId);
          const [allow, revoke] = [t('webSessions.approval.allow'), t('webSessions.approval.revoke')];
          return (
            <li key={grant.botId} className="row h-7.5 gap-1.5">
              {standing(grant)}
              {grant.mode === 'deny' && (
                <Button
                  size="xs"
                  title={t('webSessions.approval.allowHint', { name })}
                  aria-label={`${allow} · ${name}`}
                  onClick={() => run(() => allowBotAccess(grant))}
                >
                  {allow}
                </Button>
              )}
              <Button
                size="xs"
                className="-mr-2"
                aria-label={`${revoke} · ${name}`}
                onClick={() => run(() => revokeBotAccess(grant))}
              >
                {revoke}
              </Button>
            </li>
          );
        })}
      </ul>
      {grants.length > 1 && (
        <Button size="xs" className="-ml-2" onClick={() => setAsking(true)}>
          {revokeAll}
        </Button>
      )}
      {isAsking && (
        <ConfirmDialog
          title={`${revokeAll} · ${account.label}`}
          confirm={revokeAll}
          cancel={t('webSessions.remove.cancel')}
          onConfirm={() => Promise.all(grants.map(revokeBotAccess))}
          onClose={() => setAsking(false)}
        >
          {count > 0 && <p className="mb-2">{summary}</p>}
          {grants.map((grant) => (
            <p key={grant.botId} className="row">
              {standing(grant)}
            </p>
          ))}
        </ConfirmDialog>
      )}
    </div>
  );
}
