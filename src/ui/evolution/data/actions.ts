/** One way to run what the person asks for, so that the same refusal looks the same everywhere. */
import { EVOLUTION_ERROR_CODES as CODES } from '@halvek/shared/domain/evolution/settings';
import { useState } from 'react';
import { type BridgeError, parseBrowserError } from '../../kit/index.ts';
import { currentText, useText } from '../texts.ts';
import { announce, blockEngine, bump, type EvolutionAction, selectAgent, setNotice, useEvolution } from './store.ts';

type ActionResult<T> = { ok: true; value: T } | ({ ok: false } & BridgeError);

export const leaveVanishedAgent = (): void => {
  selectAgent(null);
  setNotice(currentText()('evolution.notice.notFound'));
};

/** Never fails: the caller shows the message where it belongs. */
export const runAction = async <T>(action: EvolutionAction, start: () => Promise<T>): Promise<ActionResult<T>> => {
  const { agentId } = useEvolution.getState();
  try {
    const value = await start();
    setNotice(null);
    return { ok: true, value };
  } catch (error) {
    const { code, message } = parseBrowserError(error);
    const t = currentText();
    if (code === CODES.NOT_IMPLEMENTED) blockEngine(action, 'not_implemented');
    else if (code === CODES.DISABLED) blockEngine(action, 'disabled');
    else if (code === CODES.APPROVAL_REQUIRED) setNotice(t('evolution.notice.approvalRequired', { detail: message }));
    else if (code === CODES.NOT_FOUND) leaveVanishedAgent();
    else if (code === CODES.BAD_STATE) {
      setNotice(t('evolution.notice.badState'));
      bump(agentId);
    }
    return { ok: false, code, message };
  }
};

/** A decision on a version: what is under way, and why the last one failed. */
export const useDecision = () => {
  const [busy, setBusy] = useState<EvolutionAction | null>(null);
  const [error, setError] = useState<string | null>(null);
  const decide = async (
    action: EvolutionAction,
    start: () => Promise<unknown>,
    announcement: string,
  ): Promise<boolean> => {
    setBusy(action);
    setError(null);
    const result = await runAction(action, start);
    setBusy(null);
    if (!result.ok) setError(result.message);
    else {
      announce(announcement);
      bump(useEvolution.getState().agentId);
    }
    return result.ok;
  };
  return { busy, error, decide };
};

/** Why an action's button cannot be pressed. */
export const useBlockedReason = () => {
  const t = useText();
  const blocks = useEvolution(({ engineBlock }) => engineBlock);
  return (action: EvolutionAction): string | undefined =>
    blocks[action] &&
    t(blocks[action] === 'disabled' ? 'evolution.engine.disabled' : 'evolution.engine.notImplemented');
};
