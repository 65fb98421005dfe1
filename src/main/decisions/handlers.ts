import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { listDecisionTrace, type TraceOptions } from './trace.ts';

export const decisionHandlers = (trace: TraceOptions, activeWorkspaceId: () => string | null) =>
  ({
    'decisionTrace:list': ({ workspaceId, ...query }) =>
      listDecisionTrace(trace, { ...query, workspaceId: workspaceId ?? activeWorkspaceId() }),
  }) satisfies Handlers<'decisionTrace:list', unknown>;
