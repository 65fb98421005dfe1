import type { ContextEngineChanged } from '@halvek/shared/domain/contextEngine/knowledge';
import type { Broadcast } from '@halvek/shared/ipc/pushes';

const BROADCAST_MIN_INTERVAL_MS = 500;

/** Tells the screen of changes: the first at once, and of those that follow closely only the last. */
export const createChangeNotices = (broadcast: Broadcast | undefined, now: () => number) => {
  let lastBroadcastAt = -Infinity;
  let pending: ContextEngineChanged | null = null;
  let timer: NodeJS.Timeout | undefined;

  const drop = () => {
    clearTimeout(timer);
    [timer, pending] = [undefined, null];
  };
  const push = () => {
    const payload = pending;
    drop();
    lastBroadcastAt = now();
    if (payload) broadcast?.('contextEngine:changed', payload);
  };
  const emitChanged = ({
    kind = 'ingest',
    workspaceId = null,
    missionId = null,
  }: Partial<ContextEngineChanged> = {}) => {
    pending = { kind, workspaceId, missionId };
    // The clock may have been set back.
    const wait = Math.min(BROADCAST_MIN_INTERVAL_MS, lastBroadcastAt + BROADCAST_MIN_INTERVAL_MS - now());
    if (wait <= 0) push();
    else timer ??= setTimeout(push, wait).unref();
  };
  return { emitChanged, drop };
};
