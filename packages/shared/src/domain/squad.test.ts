import { expect, test } from 'vitest';
import { resolveAgentEffort, resolveAgentModel, resolveModelPool, Squad } from './squad.ts';

const stored = {
  id: 's',
  name: 'Site',
  outcome: 'Site',
  description: '',
  maestroAgentId: 'maestro',
  agentIds: ['dev'],
  recipeIds: [],
  briefTemplate: '',
  tier: 'free',
  expectedPanes: 1,
  gates: 0,
};

test('a squad of an earlier version still loads', () => {
  expect(Squad.parse(stored)).toEqual({
    ...stored,
    source: 'template',
    maestroModel: null,
    modelPool: [],
    agentModels: {},
    agentEfforts: {},
  });
});

test('the mission decides before the squad, the squad before the catalogue', () => {
  const squadPool = ['opus', 'sonnet'];
  expect(resolveModelPool(['haiku'], squadPool)).toEqual(['haiku']);
  expect(resolveModelPool([], squadPool)).toEqual(squadPool);
  expect(resolveModelPool([], squadPool)).not.toBe(squadPool);
  expect(resolveModelPool()).toEqual([]);

  expect(resolveAgentModel('dev', { dev: 'haiku' }, { dev: 'opus' }, 'sonnet')).toBe('haiku');
  expect(resolveAgentModel('dev', {}, { dev: 'opus' }, 'sonnet')).toBe('opus');
  expect(resolveAgentModel('constructor', {}, {}, 'sonnet')).toBe('sonnet');
  expect(resolveAgentModel('dev')).toBeNull();

  expect(resolveAgentEffort('dev', { dev: 'high' }, 'low')).toBe('high');
  expect(resolveAgentEffort(null, { dev: 'high' }, 'low')).toBe('low');
});
