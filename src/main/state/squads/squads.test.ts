import type { Squad } from '@halvek/shared/domain/squad';
import { expect, test } from 'vitest';
import { aCli, aMission, aSquad, testState } from '../testing.ts';
import { followLanguage } from '../../common/sentences.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

test.each<[string, Partial<Squad>]>([
  ['o squad precisa de um nome', { name: '  ', agentIds: [] }],
  ['o squad precisa de pelo menos um agente', { agentIds: [] }],
  ['agentes desconhecidos: x, y', { agentIds: ['x', 'pilot', 'y'] }],
  ['maestro desconhecido: x', { maestroAgentId: 'x' }],
  ['modelo de maestro desconhecido: x', { maestroModel: 'x' }],
  ['modelos desconhecidos no pool: x, y', { modelPool: ['x', 'opus', 'y'] }],
  ['modelo para agente fora do squad: scribe', { agentModels: { scribe: 'x' } }],
  ['modelo desconhecido para o agente pilot: x', { agentModels: { pilot: 'x' } }],
])('a squad is refused: %s', (message, fields) => {
  const { state, snapshot, pushes } = testState();
  expect(() => state.squads.createSquad(aSquad(fields))).toThrow(
    expect.objectContaining({ code: 'SQUAD_INVALID', message }),
  );
  expect([snapshot.customSquads, pushes]).toEqual([[], []]);
});

test('the user makes, changes and deletes squads, but not the built-in ones', () => {
  const { state, snapshot, pushed } = testState();
  const { squads } = state;
  const made = squads.createSquad(aSquad({ id: 'chosen by the page' }));
  expect(made).toMatchObject({ name: 'Squad', source: 'custom' });
  expect(made.id).not.toBe('chosen by the page');
  const changed = squads.updateSquad({ ...made, name: 'Renamed', source: 'template' });
  expect(squads.squadById(made.id)).toEqual({ ...made, name: 'Renamed' });
  expect(squads.catalog().squads.at(-1)).toEqual(changed);
  expect(pushed('state:patch')).toHaveLength(2);

  const refused = (run: () => unknown, code: string) => expect(run).toThrow(expect.objectContaining({ code }));
  refused(() => squads.updateSquad(aSquad({ id: 'qa-gate', name: '' })), 'SQUAD_TEMPLATE_READONLY');
  refused(() => squads.deleteSquad('qa-gate'), 'SQUAD_TEMPLATE_READONLY');
  refused(() => squads.updateSquad(aSquad({ id: 'gone', name: '' })), 'SQUAD_NOT_FOUND');

  const mission = aMission({ squadId: made.id, status: 'aborted' });
  snapshot.missions.push(mission);
  refused(() => squads.deleteSquad(made.id), 'SQUAD_IN_USE');
  mission.status = 'done';
  expect([squads.deleteSquad(made.id), squads.deleteSquad(made.id)]).toEqual([true, false]);
  expect(squads.squadById(made.id)).toBeNull();
});

test('the catalogue shows agents on our own CLI where it is ready and theirs is not', async () => {
  const { state } = testState();
  const adapters = () => {
    const { agents } = state.squads.catalog();
    return ['pilot', 'refactorer'].map((agentId) => agents.find(({ id }) => id === agentId)?.adapter);
  };
  expect(adapters()).toEqual(['claude', 'codex']);
  const clis = [aCli(), aCli({ adapter: 'codex', needsSetup: true }), aCli({ adapter: 'evu', installed: false })];
  state.attachCliDetector(async () => clis);
  await state.models.refreshClis();
  expect(adapters()).toEqual(['claude', 'codex']);
  clis[2] = aCli({ adapter: 'evu' });
  await state.models.refreshClis();
  expect(adapters()).toEqual(['claude', 'evu']);
});

test('an English window shows no Portuguese sentence of the catalogue', () => {
  const { state } = testState();
  followLanguage(() => 'en');
  const { agents, squads, recipes, skills } = state.squads.catalog();
  const sentences = [...agents, ...squads, ...skills].map(({ description }) => description);
  sentences.push(...squads.map(({ briefTemplate }) => briefTemplate), ...recipes.map(({ notes }) => notes));
  expect(sentences.filter((sentence) => /[ãõçáéíóú]/.test(sentence))).toEqual([]);
});
