import { randomUUID } from 'node:crypto';
import type { AgentExecution, ExecutionRole } from '@halvek/shared/domain/evolution/execution';
import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import type { Pane } from '@halvek/shared/domain/pane';

/** Work that begins now: nothing has happened to it yet. */
export const newExecution = (
  pane: Pick<Pane, 'id' | 'workspaceId' | 'missionId' | 'adapter' | 'model' | 'effort'>,
  version: Pick<AgentVersion, 'id' | 'agentId' | 'genome'>,
  { role, cardId, at }: { role: ExecutionRole; cardId: string | null; at: number },
): AgentExecution => ({
  id: randomUUID(),
  agentId: version.agentId,
  versionId: version.id,
  workspaceId: pane.workspaceId,
  missionId: pane.missionId,
  paneId: pane.id,
  cardId,
  role,
  adapter: pane.adapter,
  model: pane.model,
  effort: pane.effort,
  startedAt: at,
  endedAt: null,
  outcome: null,
  failureCategory: null,
  deliveries: 0,
  qaPassed: 0,
  qaFailed: 0,
  securityPassed: 0,
  securityFailed: 0,
  rework: 0,
  retries: 0,
  recoveries: 0,
  reports: { done: 0, failed: 0, blocked: 0, progress: 0 },
  agentCorrections: 0,
  humanCorrections: 0,
  durationMs: null,
  tokens: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  usd: 0,
  credits: null,
  turns: 0,
  requests: 0,
  skillsConfigured: [...version.genome.skills],
  skillsUsed: null,
  feedback: null,
  updatedAt: at,
});
