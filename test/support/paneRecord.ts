import { emptyMetrics, type Pane } from '@halvek/shared/domain/pane';

/** A pane record for tests: a shell, unless told otherwise. */
export const paneRecord = (fields: Partial<Pane> = {}): Pane => ({
  id: 'pane',
  workspaceId: 'workspace',
  missionId: null,
  byPerson: false,
  label: 'pane-811',
  index: 1,
  adapter: 'shell',
  engine: 'real',
  agentId: null,
  agentLabel: null,
  model: 'shell',
  effort: 'medium',
  cwd: '/tmp',
  worktree: null,
  status: 'starting',
  metrics: emptyMetrics(),
  bypassPermissions: true,
  sessionId: null,
  webAccountId: null,
  createdAt: 0,
  closedAt: null,
  ...fields,
});
