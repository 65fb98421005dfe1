import type { WebAccount } from '@halvek/shared/domain/web/account';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import { isFoundBy } from '@halvek/shared/values';
import { Check, Globe, Plus, ShieldCheck, TriangleAlert, X } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import {
  Button,
  ConfirmDialog,
  IconButton,
  LoadFailure,
  PageHead,
  SearchField,
  Skeleton,
  useQuery,
  useTicker,
} from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useIsLoginWaiting } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { AccountCard } from './AccountCard.tsx';
import { AccountFormDialog } from './AccountFormDialog.tsx';
import { loadAccounts, removeAccount } from './actions.ts';
import { ConnectedLoginCard } from './LoginCard.tsx';
import { useWebSessions } from './store.ts';

type LoadState = 'loading' | 'ready' | 'error';

/** Accounts that are known already stay in sight, whatever the load brings. */
const useAccountsLoad = (): [LoadState, () => void] => {
  const [state, setState] = useState<LoadState>(useApp.getState().webAccounts.length > 0 ? 'ready' : 'loading');
  const load = useCallback(() => {
    loadAccounts().then(
      () => setState('ready'),
      () => setState((now) => (now === 'ready' ? now : 'error')),
    );
  }, []);
  useEffect(() => {
    load();
    return () => useWebSessions.setState({ notice: null });
  }, [load]);
  const retry = () => {
    setState('loading');
    load();
  };
  return [state, retry];
};

/** The accounts at web sites that bots may use. */
export function WebSessionsScreen() {
  const t = useText();
  const accounts = useApp((state) => state.webAccounts);
  const { availability, guards, query } = useWebSessions();
  const [state, retry] = useAccountsLoad();
  const [form, setForm] = useState<{ account?: WebAccount } | null>(null);
  const isAsked = useIsLoginWaiting();
  const isOn = availability !== 'disabled';
  const isFull = guards !== null && accounts.length >= guards.maxAccounts;
  const limit = isFull ? t('webSessions.error.accountLimit', { count: guards.maxAccounts }) : undefined;
  const add = (label: string, variant: 'primary' | 'outline') => (
    <Button
      variant={variant}
      disabledReason={availability === 'unavailable' ? t('webSessions.error.unavailable') : limit}
      onClick={() => setForm({})}
    >
      <Plus className="icon" />
      {label}
    </Button>
  );

  const body = () => {
    if (!isOn) return <StateBlock of="disabled" />;
    if (state === 'loading')
      return (
        <div className="accounts" role="status" aria-busy aria-label={t('webSessions.loading')}>
          {[0, 1, 2].map((key) => (
            <Skeleton key={key} className="h-48" />
          ))}
        </div>
      );
    if (state === 'error' && availability === 'unavailable') return <StateBlock of="unavailable" />;
    if (state === 'error') return <LoadFailure title={t('webSessions.loadError')} onRetry={retry} />;
    if (accounts.length === 0) return <StateBlock of="empty">{add(t('webSessions.empty.add'), 'outline')}</StateBlock>;
    return <Accounts accounts={accounts} query={query.trim()} onEdit={(account) => setForm({ account })} />;
  };

  return (
    <div className="page">
      <div className="page-column page-wide">
        <PageHead title={t('webSessions.title')} subtitle={t('webSessions.subtitle')}>
          {isOn && accounts.length > 0 && (
            <SearchField
              label={t('webSessions.search.label')}
              placeholder={t('webSessions.search.placeholder')}
              value={query}
              onChange={(typed) => useWebSessions.setState({ query: typed })}
            />
          )}
          {isOn && add(t('webSessions.add'), isAsked ? 'outline' : 'primary')}
        </PageHead>
        <div className="grid grid-cols-[minmax(0,1fr)] gap-4">
          <p className="row dim items-start">
            <ShieldCheck className="icon accent mt-0.5" />
            <span>
              <b className="ink font-medium">{t('webSessions.privacy.title')}.</b> {t('webSessions.privacy.body')}{' '}
              {t('webSessions.privacy.rights')}
            </span>
          </p>
          <Notice />
          {availability === 'unavailable' && state === 'ready' && (
            <p className="banner banner-warn rounded-md" role="status">
              <TriangleAlert className="icon" />
              {t('webSessions.unavailable.title')}. {t('webSessions.unavailable.body')}
            </p>
          )}
          {isOn && <WaitingLogins />}
          {body()}
        </div>
      </div>
      {form && <AccountFormDialog account={form.account} onClose={() => setForm(null)} />}
    </div>
  );
}

function StateBlock({ of, children }: { of: 'disabled' | 'unavailable' | 'empty'; children?: ReactNode }) {
  const t = useText();
  return (
    <div className="empty py-16" role="status">
      <Globe className="icon" />
      <b>{t(`webSessions.${of}.title`)}</b>
      <p>{t(`webSessions.${of}.body`)}</p>
      {children}
    </div>
  );
}

function Notice() {
  const t = useText();
  const notice = useWebSessions((state) => state.notice);
  if (!notice) return null;
  const isWarning = notice.tone === 'warn';
  return (
    <div className={`banner rounded-md ${isWarning ? 'banner-warn' : ''}`} role={isWarning ? 'alert' : 'status'}>
      {isWarning ? <TriangleAlert className="icon" /> : <Check className="icon accent" />}
      <span className="grow">{notice.text}</span>
      <IconButton label={t('common.close')} onClick={() => useWebSessions.setState({ notice: null })}>
        <X className="icon" />
      </IconButton>
    </div>
  );
}

function WaitingLogins() {
  const t = useText();
  const waiting = useApp((state) => state.webLoginRequests)
    .filter(({ status }) => !isWebLoginTerminal(status))
    .toSorted((a, b) => a.createdAt - b.createdAt);
  return (
    waiting.length > 0 && (
      <section className="grid grid-cols-[minmax(0,1fr)] gap-2">
        <h2 className="label">{t('webSessions.login.panelTitle')}</h2>
        {waiting.map(({ id }, index) => (
          <ConnectedLoginCard key={id} requestId={id} isNext={index === 0} />
        ))}
      </section>
    )
  );
}

interface AccountsProps {
  accounts: WebAccount[];
  query: string;
  onEdit: (account: WebAccount) => void;
}

function Accounts({ accounts, query, onEdit }: AccountsProps) {
  const t = useText();
  const now = useTicker(10_000);
  const [removing, setRemoving] = useState<WebAccount | null>(null);
  const shown = accounts
    .filter(({ label, site }) => isFoundBy(query, `${label} ${site}`))
    .toSorted((a, b) => a.label.localeCompare(b.label, t.locale));
  if (shown.length === 0)
    return (
      <div className="empty" role="status">
        <p>{t('webSessions.noResults', { query })}</p>
        <Button onClick={() => useWebSessions.setState({ query: '' })}>{t('webSessions.clearSearch')}</Button>
      </div>
    );
  return (
    <div className="accounts">
      {shown.map((account) => (
        <AccountCard
          key={account.id}
          account={account}
          now={now}
          onEdit={() => onEdit(account)}
          onRemove={() => setRemoving(account)}
        />
      ))}
      {removing && (
        <ConfirmDialog
          title={t('webSessions.remove.title', { label: removing.label })}
          confirm={t('webSessions.remove.confirm')}
          cancel={t('webSessions.remove.cancel')}
          onConfirm={() => removeAccount(removing)}
          onClose={() => setRemoving(null)}
        >
          {t('webSessions.remove.body', { site: new URL(removing.site).host })}
          <LostSkills accountId={removing.id} />
        </ConfirmDialog>
      )}
    </div>
  );
}

/** A taught skill belongs to its account for good, also when the same site is added anew. */
function LostSkills({ accountId }: { accountId: string }) {
  const t = useText();
  const { data } = useQuery(accountId, () => evu.bots.taughtSkills());
  const lost = data?.filter((skill) => skill.accountId === accountId) ?? [];
  if (lost.length === 0) return null;
  return (
    <p className="warn mt-2">{t('webSessions.remove.skills', { names: lost.map(({ name }) => name).join(', ') })}</p>
  );
}
