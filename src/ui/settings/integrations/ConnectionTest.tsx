import type { FigmaTestResult, IntegrationTestResult } from '@halvek/shared/domain/integrations';
import { RefreshCw } from 'lucide-react';
import { Button, ipcMessage } from '../../kit/index.ts';
import { textOr, useText } from '../../texts.ts';
import { inSequence } from './connections.ts';

type Result = FigmaTestResult | IntegrationTestResult;
export type TestState<R extends Result> = R | 'running' | undefined;

/** Tries the stored connection and tells how it goes. */
export const runIntegrationTest = async <R extends Result>(
  test: () => Promise<R>,
  setState: (state: R | 'running') => void,
): Promise<void> => {
  setState('running');
  await inSequence(() => {});
  const failed = (error: unknown) => ({ ok: false, code: 'error', message: ipcMessage(error), user: null }) as R;
  setState(await test().catch(failed));
};

interface ConnectionTestProps {
  texts: 'settings.figma' | 'settings.integrations';
  state: TestState<Result>;
  onTest: () => void;
  /** Where the token may stand instead. */
  envVar?: string;
  /** The words of Figma's texts for no answer and for no user are about its desktop app. */
  overNetwork?: boolean;
  children?: React.ReactNode;
}

/** The button that tries a connection, and what came of it. */
export function ConnectionTest({ texts, state, onTest, envVar = '', overNetwork, children }: ConnectionTestProps) {
  const t = useText();
  const running = state === 'running';
  const keyOf = ({ code, user }: Result) => {
    const outcome = code === 'ok' && !user ? 'ok_no_user' : code;
    const isGeneral = overNetwork && (outcome === 'ok_no_user' || outcome === 'unreachable');
    return `${isGeneral ? 'settings.integrations' : texts}.testResult.${outcome}`;
  };
  return (
    <div className="connection-test">
      <div className="row wrap">
        <Button variant="outline" disabled={running} onClick={onTest}>
          <RefreshCw className={`icon icon-12 ${running ? 'animate-spin' : ''}`} />
          {running ? t(`${texts}.testing`) : t(`${texts}.test`)}
        </Button>
        {children}
      </div>
      {state && !running && (
        <p className={state.ok ? 'online' : 'error'} role="status">
          {textOr(t, keyOf(state), state.message, { user: state.user ?? '', envVar })}
        </p>
      )}
    </div>
  );
}
