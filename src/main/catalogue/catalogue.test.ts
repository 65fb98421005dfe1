import { expect, test } from 'vitest';
import { CATALOG, resolveEffectiveCatalog } from './catalogue.ts';

test('the catalogue names only what it holds', () => {
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id);
  const { agents, squads, recipes, skills } = CATALOG;
  expect(ids(agents)).toEqual(expect.arrayContaining([...squads.flatMap((squad) => squad.agentIds), 'maestro']));
  expect(ids(agents)).toEqual(expect.arrayContaining(recipes.map(({ agentId }) => agentId)));
  expect(ids(recipes)).toEqual(expect.arrayContaining(squads.flatMap((squad) => squad.recipeIds)));
  expect(ids(skills)).toEqual(expect.arrayContaining(agents.flatMap((agent) => agent.skills)));
});

test('our own agent program stands in for missing ones, as strong as they were', () => {
  const models = (missing: string) =>
    Object.fromEntries(
      resolveEffectiveCatalog(CATALOG.agents, (adapter) => !missing.includes(adapter))
        .filter(({ adapter }) => adapter === 'evu')
        .map(({ id, model }) => [id, model]),
    );
  expect(models('gemini')).toEqual({ scribe: 'evu-core' });
  expect(models('claude')).toEqual({
    pilot: 'evu-max',
    'design-scout': 'evu-core',
    reviewer: 'evu-max',
    security: 'evu-max',
    'supabase-architect': 'evu-max',
    'vercel-deployer': 'evu-core',
    maestro: 'evu-core',
    halvek: 'evu-core',
  });
  expect(models('claude gemini evu')).toEqual({});
});
