import type { PluginIntegrationStatus } from '@halvek/shared/domain/plugin';
import { RotateCw } from 'lucide-react';
import { useState } from 'react';
import { Badge, Button, Disclosure, Problem, useAction } from '../kit/index.ts';
import { useText } from '../texts.ts';

const STATES = {
  disabled: ['plugins.integrationStateDisabled', undefined],
  stopped: ['plugins.integrationStateStopped', undefined],
  missing_settings: ['plugins.integrationStateMissingSettings', 'var(--color-warn)'],
  starting: ['plugins.integrationStateStarting', 'var(--color-warn)'],
  running: ['plugins.integrationStateRunning', 'var(--color-online)'],
  error: ['plugins.integrationStateError', 'var(--color-error)'],
} as const;
const LEVEL_LOOK = { info: 'dim', warn: 'warn', error: 'error' };

interface StatusProps {
  name: string;
  status: PluginIntegrationStatus | undefined;
  onRestart: () => Promise<void>;
}

/** How a plug-in's program is doing. */
export function PluginIntegrationStatusView({ name, status, onRestart }: StatusProps) {
  const t = useText();
  const { busy, error, run } = useAction();
  const [logOpen, setLogOpen] = useState(false);
  const { state = 'disabled', missingSettings = [], lastError, log = [] } = status ?? {};
  const [stateKey, color] = STATES[state];
  return (
    <>
      <div className="row wrap">
        <span className="cut w-[152px]" title={name}>
          {name}
        </span>
        <Badge accent={color} className="normal-case">
          {t(stateKey)}
          {missingSettings.length > 0 &&
            ` · ${t('plugins.integrationMissingSettings', { keys: missingSettings.join(', ') })}`}
        </Badge>
        <Button variant="outline" size="xs" disabled={busy || state === 'disabled'} onClick={() => run(onRestart)}>
          {busy ? <span className="spinner" /> : <RotateCw className="icon icon-12" />}
          {t(busy ? 'plugins.integrationRestarting' : 'plugins.integrationRestart')}
        </Button>
        <Disclosure open={logOpen} onChange={setLogOpen} className="ml-auto">
          {t('plugins.integrationLogTitle')}
        </Disclosure>
      </div>
      <Problem>{state === 'error' && lastError}</Problem>
      <Problem>{error}</Problem>
      {logOpen && (
        // Reversed around one child, so that it opens at the newest line and follows it.
        <div className="bg-base rounded-6 text-11 mb-2 flex max-h-56 flex-col-reverse overflow-auto px-3 py-2">
          <div className="font-mono wrap-anywhere select-text">
            {log.length === 0 && <p className="dim">{t('plugins.integrationLogEmpty')}</p>}
            {log.map(({ level, message }, place) => (
              <p key={place} className={LEVEL_LOOK[level]}>
                {message}
              </p>
            ))}
          </div>
        </div>
      )}
    </>
  );
}
