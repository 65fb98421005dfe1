import { expect, test } from 'vitest';
import { pickMaestroInPool } from './modelPool.ts';

const CODEX = 'gpt-6-sol';
const input: Parameters<typeof pickMaestroInPool>[0] = {
  pool: [CODEX, 'sonnet'],
  backend: 'claude-code',
  model: null,
  preferred: [],
  usable: () => true,
  locked: false,
};

test.each<[string, Partial<typeof input>, string, string | null]>([
  ['any model without a pool', { pool: [], model: 'opus' }, 'claude-code', 'opus'],
  ['a model of the pool stays', { model: CODEX }, 'claude-code', CODEX],
  ['the same CLI comes before the order of the pool', {}, 'claude-code', 'sonnet'],
  ['even one that cannot run', { usable: (backend) => backend === 'codex' }, 'claude-code', 'sonnet'],
  ['but a wanted model that can run wins', { preferred: [null, 'opus', CODEX] }, 'codex', CODEX],
  ['unless the backend must stay', { preferred: [CODEX], locked: true }, 'claude-code', 'sonnet'],
  ['no model of the CLI in the pool', { pool: [CODEX], locked: true }, 'claude-code', null],
  ['another CLI when the pool wants it', { pool: [CODEX], model: 'opus' }, 'codex', CODEX],
])('%s', (_, changes, backend, model) => {
  expect(pickMaestroInPool({ ...input, ...changes })).toEqual({ backend, model });
});
