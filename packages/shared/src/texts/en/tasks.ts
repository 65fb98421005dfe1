export const tasks = {
  pending: 'pending',
  running: 'running',
  blocked: 'blocked',
  done: 'done',
  failed: 'failed',
  unassigned: 'unassigned',
} as const;
