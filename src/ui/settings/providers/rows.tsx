import type { VendorAdapterId } from '@halvek/shared/domain/adapter';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { Check, LogIn, Sparkles, TriangleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge, Button, Problem } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

interface ProviderRowProps {
  adapter: VendorAdapterId;
  cli: CliInfo | undefined;
  installCommand: string;
  /** Nobody has looked for it yet. */
  isUnknown: boolean;
  canLogIn: boolean;
  loggingIn: boolean;
  loginFailed: boolean;
  onLogin: () => void;
  /** Its key, for those that take one. */
  children?: ReactNode;
}

export function ProviderRow(props: ProviderRowProps) {
  const { adapter, cli, isUnknown, installCommand, canLogIn, loggingIn, loginFailed, onLogin, children } = props;
  const t = useText();
  const installed = cli?.installed === true;
  const needsSetup = installed && cli.needsSetup;
  const connected = installed && !needsSetup && cli.loggedIn === true;
  return (
    <li className="provider">
      {isUnknown ? <i className="spinner" /> : <StatusIcon installed={installed} connected={connected} />}
      <b className="name capitalize">{adapter}</b>
      <Detail cli={cli} />
      {isUnknown ? (
        <span className="dim">{t('settings.detecting')}</span>
      ) : (
        <StatusChip installed={installed} connected={connected} />
      )}
      {installed && (
        <Button
          variant="outline"
          size="xs"
          disabled={loggingIn}
          disabledReason={canLogIn ? undefined : t('settings.loginNoWorkspace')}
          onClick={onLogin}
        >
          <LogIn className="icon icon-12" />
          {t('settings.login')}
        </Button>
      )}
      <p className={needsSetup ? 'warn' : 'dim'}>
        {needsSetup && cli.setupHint}
        {connected && cli.accountLabel}
        {!installed && !isUnknown && (
          <>
            {t('settings.installWith')} <code className="ink select-all">{installCommand}</code>
          </>
        )}
      </p>
      <Problem>{loginFailed && t('settings.loginError')}</Problem>
      {children && <div className="provider-key">{children}</div>}
    </li>
  );
}

interface StatusProps {
  installed: boolean;
  connected: boolean;
}

function StatusIcon({ installed, connected }: StatusProps) {
  if (!installed) return <X className="icon faint" />;
  return connected ? <Check className="icon online" /> : <TriangleAlert className="icon warn" />;
}

/** In words what the icon says. */
function StatusChip({ installed, connected }: StatusProps) {
  const t = useText();
  if (!installed) return <span className="dim">{t('settings.notInstalled')}</span>;
  if (connected) return <span className="online">{t('settings.connected')}</span>;
  return <span className="warn">{t('settings.needsLogin')}</span>;
}

function Detail({ cli, missing = '' }: { cli: CliInfo | undefined; missing?: string }) {
  const text = cli?.version ? [cli.version, cli.path].filter(Boolean).join(' · ') : cli?.installed ? '' : missing;
  return (
    <span className="num cut dim" title={text || undefined}>
      {text}
    </span>
  );
}

export function ShellRow({ cli, isUnknown }: Pick<ProviderRowProps, 'cli' | 'isUnknown'>) {
  const t = useText();
  return (
    <li className="provider">
      {cli?.installed ? <Check className="icon online" /> : <X className="icon faint" />}
      <b className="name">shell</b>
      <Detail cli={cli && { ...cli, path: null }} missing={t(isUnknown ? 'settings.detecting' : 'settings.missing')} />
    </li>
  );
}

/** Our own agent comes with the packaged app, not from its maker's site. */
export function EvuPlanProviderRow({ cli, isUnknown }: Pick<ProviderRowProps, 'cli' | 'isUnknown'>) {
  const t = useText();
  const installed = cli?.installed === true;
  const ready = installed && !cli.needsSetup;
  return (
    <li className="provider">
      {isUnknown ? <i className="spinner" /> : <StatusIcon installed={installed} connected={ready} />}
      <b className="name provider-wide row">
        <i className="dot" style={{ '--tone': 'var(--color-agent-evu)' }} />
        {t('settings.evuProvider.title')}
        <Badge accent="var(--color-agent-evu)">
          <Sparkles className="icon" />
          {t('settings.evuProvider.badge')}
        </Badge>
      </b>
      <p className="dim provider-plan">
        {!isUnknown && t(installed ? 'settings.evuProvider.hint' : 'settings.evuProvider.absent')}
      </p>
      {installed && !ready && cli.setupHint && <p className="warn">{cli.setupHint}</p>}
    </li>
  );
}
