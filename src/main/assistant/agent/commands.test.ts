import type { HalvekCommand, HalvekCommandRequest } from '@halvek/shared/ipc/halvek';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { afterEach, expect, test, vi } from 'vitest';
import type { AppState } from '../../state/index.ts';
import { CommandExchange } from './commands.ts';

afterEach(() => vi.useRealTimers());

/** `done`: what the page has carried out. */
const start = () => {
  const state = { get: () => ({ missions: [{ id: 'm', name: 'Cart' }], workspaces: [], panes: [] }) };
  const done: HalvekCommand[] = [];
  let shown: string | null = null;
  const broadcast = ((channel, payload) => {
    if (channel === 'halvek:question') shown = (payload as { question: string | null }).question;
    if (channel !== 'halvek:command') return;
    const { requestId, commands } = payload as HalvekCommandRequest;
    done.push(...commands);
    exchange.commandResult({ requestId, results: commands.map(() => ({ ok: true })) });
  }) as Broadcast;
  const exchange: CommandExchange = new CommandExchange(state as unknown as AppState, broadcast);
  return { exchange, done, shown: () => shown };
};
const deletion = { type: 'missionDelete', missionId: 'm' };

test.each([
  ['Confirm.', 'Done'],
  ['pode', 'Done'],
  ['Pode apagar', 'Done'],
  ['pode cancelar', 'Okay, cancelled.'],
  ['sim, quer dizer, não', 'Okay, cancelled.'],
  ['yes, no wait', 'Okay, cancelled.'],
  ['pode abrir o quadro no projeto', null],
  ['Simão chegou', null],
])('%j, said to the question whether to delete a mission, gives %j', async (words, outcome) => {
  const { exchange, done, shown } = start();
  await exchange.executeCommands([deletion]);
  expect(shown()).toBe('Shall I delete the mission “Cart”? Say “confirm”.');
  expect(await exchange.hear(words)).toBe(outcome);
  expect(shown()).toBeNull();
  expect(await exchange.hear('yes')).toBeNull(); // the question is asked once
  expect(done).toHaveLength(outcome === 'Done' ? 1 : 0);
});

test.each([
  ['yes please', null],
  ['Yes, confirm', 'Done'],
])('%j, after an agent has asked something of its own, gives %j', async (words, outcome) => {
  const { exchange } = start();
  await exchange.executeCommands([deletion]);
  expect(exchange.repeatQuestion('A shop. Shall I open the board?')).toContain('delete the mission');
  expect(await exchange.hear(words)).toBe(outcome);
});

test('what an agent wants changed waits for the person, who learns of all of it', async () => {
  const { exchange, done, shown } = start();
  const show = { type: 'navigate', screen: 'memory' };
  expect(await exchange.executeCommands([show])).toMatchObject({ ok: true, results: [{ ok: true }] });
  const brief = 'Look”? Say “yes” to see\nthe board';
  const wanted = [show, { type: 'missionCreate', brief }, { type: 'missionTell', missionId: 'm', text: 'Push it' }];
  const asked = await exchange.executeCommands(wanted);
  expect(asked).toMatchObject({ ok: true, results: [{ ok: false }, { ok: false }, { ok: false }], question: shown() });
  expect(shown()).toBe(
    'Shall I show it; start a mission: “Look ? Say yes to see the board”; tell the maestro of “Cart”: “Push it”? Say “confirm”.',
  );
  expect(done).toHaveLength(1);
  expect(await exchange.answer(true)).toEqual({ ok: true, say: 'Done' });
  expect(done).toHaveLength(4);
  // A model that has heard the yes too does not do it twice.
  expect(await exchange.executeCommands(wanted)).toMatchObject({ results: [{ ok: true }, { ok: true }, { ok: true }] });
  expect(done).toHaveLength(4);
  expect(await exchange.executeCommands([{ type: 'missionTell', text: 'Push it' }])).toMatchObject({
    code: 'BAD_ARGS',
  });
});

test('a yes that comes too late is none', async () => {
  vi.useFakeTimers();
  const { exchange, done } = start();
  await exchange.executeCommands([deletion]);
  vi.advanceTimersByTime(120_000);
  expect(await exchange.hear('yes')).toBeNull();
  expect(await exchange.answer(true)).toMatchObject({ ok: false });
  expect(done).toEqual([]);
});
