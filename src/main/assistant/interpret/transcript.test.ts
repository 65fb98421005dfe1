import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
import { expect, test } from 'vitest';
import type { AppState } from '../../state/index.ts';
import { CommandExchange } from '../agent/commands.ts';
import { interpretHalvekRules } from '../rules/interpret.ts';
import { aContext } from '../testing.ts';
import { createTranscriptReader } from './transcript.ts';

const start = (understood?: HalvekCommand[]) => {
  const context = aContext({
    missions: ['old', 'new'].map((id, at) => ({
      id,
      name: 'Login page',
      status: 'running',
      workspaceId: 'shop',
      startedAt: at + 1,
    })),
  });
  const done: HalvekCommand[] = [];
  const state = {
    get: () => ({ ...context, panes: [] }),
    squads: { squadById: () => null, catalog: () => ({ squads: [] }) },
  };
  const exchange: CommandExchange = new CommandExchange(state as unknown as AppState, (channel, payload) => {
    if (channel !== 'halvek:command') return;
    const { requestId, commands } = payload as { requestId: string; commands: HalvekCommand[] };
    done.push(...commands);
    exchange.commandResult({ requestId, results: commands.map(() => ({ ok: true })) });
  });
  const read = createTranscriptReader(async ({ transcript, context: given }) => {
    const result = interpretHalvekRules(transcript, given);
    return understood ? { ...result, commands: understood, source: 'llm' } : result;
  }, exchange);
  const say = async (transcript: string, changes = {}) => {
    const { commands, lastWord } = await read({ transcript, context: { ...context, ...changes } });
    return { commands, lastWord };
  };
  return { say, done };
};

test('of two missions the one that was chosen is deleted, after a yes', async () => {
  const { say, done } = start();
  expect((await say('Delete the login page mission')).lastWord).toMatch(/^Which mission do you mean/);
  expect((await say('The older one')).lastWord).toMatch(/^Shall I delete the mission “Login page” \(running/);
  expect(await say('Yes')).toEqual({ commands: [], lastWord: 'Done' });
  expect(done).toEqual([{ type: 'missionDelete', missionId: 'old' }]);
  expect(await say('The older one')).toEqual({ commands: [], lastWord: undefined });
  await say('Stop the login page mission');
  expect((await say('Never mind')).lastWord).toBe('Okay, cancelled.');
});

test('a name that is only close is asked about, and a no needs no more words', async () => {
  const { say, done } = start();
  const one = { missions: aContext().missions };
  expect((await say('Stop the mission about the billing form', one)).lastWord).toBe(
    'Shall I abort the mission “billing”? Say “confirm”.',
  );
  expect((await say('No, I still need it', one)).lastWord).toBe('Okay, cancelled.');
  expect(done).toEqual([]);
});

test('"encerra" may mean that a mission is done, so it neither aborts one nor agrees to it', async () => {
  const { say, done } = start();
  const one = { missions: aContext().missions };
  for (const words of ['Encerra a missão billing', 'Sim, pode encerrar']) {
    const asked = { commands: [], lastWord: 'Shall I abort the mission “billing”? Say “confirm”.' };
    expect(await say(words, one)).toEqual(asked);
  }
  expect(done).toEqual([]);
  await say('Pode abortar', one);
  expect(done).toMatchObject([{ type: 'missionAbort' }]);
  const closing = { missions: [{ ...one.missions[0]!, name: 'Fechamento' }] };
  expect((await say('Aborta a missão Fechamento', closing)).commands).toMatchObject([{ type: 'missionAbort' }]);

  await say('Encerra a missão login page');
  expect((await say('The older one')).lastWord).toMatch(/^Shall I abort the mission “Login page”/);
});

test('a model that takes the end of the work for an order to abort is asked about too', async () => {
  const { say } = start([{ type: 'missionAbort', missionId: 'new' }]);
  expect((await say('Pode dar a missão por terminada')).commands).toEqual([]);
  expect((await say('Please kill it')).commands).toHaveLength(1);
});

test('what is begun by voice waits for a yes, and belongs where it was asked for', async () => {
  const { say, done } = start();
  const asked = await say('Open settings and create a mission to fix the typo');
  expect(asked.commands).toEqual([{ type: 'navigate', screen: 'settings' }]);
  expect(asked.lastWord).toBe('Shall I start a mission in “shop”: “fix the typo”? Say “confirm”.');
  await say('ok', { activeWorkspaceId: 'ledger' });
  expect(done).toMatchObject([{ type: 'missionCreate', workspaceId: 'shop' }]);
  const { commands } = await say('switch to ledger and open a new shell terminal');
  expect(commands).toMatchObject([{ type: 'workspaceActivate' }, { type: 'paneCreate', workspaceId: 'ledger' }]);
});

test.each(['Open a project', 'Close this project'])(
  '%s, and a mission: it is not started where nobody asked',
  async (first) => {
    const { say } = start();
    expect(await say(`${first} and create a mission to fix the typo`)).toEqual({ commands: [], lastWord: undefined });
  },
);

test('what follows on a mission waits with it', async () => {
  const create = {
    type: 'missionCreate',
    brief: 'Fix it',
    squadId: null,
    mode: 'squad',
    e2e: false,
    start: true,
  } as const;
  const { say } = start([create, { type: 'missionTell', missionId: null, text: 'Hurry' }, { type: 'help' }]);
  expect(await say('Have it fixed, and quickly')).toEqual({
    commands: [{ type: 'help' }],
    lastWord:
      'Shall I start a mission in “shop”: “Fix it”; tell the maestro of the new mission: “Hurry”? Say “confirm”.',
  });
});
