import type { HalvekCommand, HalvekCommandRequest } from '@halvek/shared/ipc/halvek';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { afterEach, expect, test, vi } from 'vitest';
import type { AppState } from '../../state/index.ts';
import { CommandExchange } from './commands.ts';

afterEach(() => vi.useRealTimers());

/** `done`: what the page has carried out. It confirms that after `pageMs`. */
const start = (pageMs = 0) => {
  let activeWorkspaceId = 'shop';
  const workspaces = ['shop', 'blog'].map((id) => ({ id, name: id }));
  const squads = [{ id: 'pages', name: 'Landing pages' }];
  const state = {
    get: () => ({ missions: [{ id: 'm', name: 'Cart' }], workspaces, panes: [], activeWorkspaceId }),
    squads: { squadById: (given: string) => squads.find(({ id }) => id === given), catalog: () => ({ squads }) },
  };
  const done: HalvekCommand[] = [];
  let shown: string | null = null;
  const broadcast = ((channel, payload) => {
    if (channel === 'halvek:question') shown = (payload as { question: string | null }).question;
    if (channel !== 'halvek:command') return;
    const { requestId, commands } = payload as HalvekCommandRequest;
    done.push(...commands);
    const confirm = () => exchange.commandResult({ requestId, results: commands.map(() => ({ ok: true })) });
    if (pageMs > 0) setTimeout(confirm, pageMs);
    else confirm();
  }) as Broadcast;
  const exchange: CommandExchange = new CommandExchange(state as unknown as AppState, broadcast);
  return { exchange, done, shown: () => shown, goTo: (id: string) => (activeWorkspaceId = id) };
};
const deletion = { type: 'missionDelete', missionId: 'm' };
const QUESTION = 'Shall I delete the mission “Cart”? Say “confirm”.';

test.each([
  ['Confirm.', 'Done', null],
  ['yes, no wait', 'Okay, cancelled.', null],
  ['yeah', QUESTION, QUESTION],
  ['Yes, open the board', null, null],
])('%j, said to the question whether to delete a mission, gives %j', async (words, outcome, open) => {
  const { exchange, done, shown } = start();
  await exchange.executeCommands([deletion]);
  expect(shown()).toBe(QUESTION);
  expect(await exchange.hear(words)).toBe(outcome);
  expect(shown()).toBe(open);
  expect(exchange.evaded).toBe(outcome ? null : QUESTION);
  expect(done).toHaveLength(outcome === 'Done' ? 1 : 0);
  expect(await exchange.hear('yes')).toBe(open && 'Done'); // what is closed is not done any more
});

test('after an agent has asked something of its own, a yes is not for the app', async () => {
  const { exchange, done } = start();
  await exchange.executeCommands([deletion]);
  expect(exchange.repeatQuestion('A shop. Shall I open the board?')?.spoken).toBe(QUESTION);
  expect(await exchange.hear('yes please')).toBeNull();
  expect(done).toEqual([]);
});

test('after a mission has asked something aloud, a yes is not for the app until it has asked once more', async () => {
  const { exchange, done } = start();
  await exchange.executeCommands([deletion]);
  exchange.heardMission('The cards are on the board.', false);
  exchange.heardMission('I need a decision from you: say whether I may publish the site.', true);
  expect(await exchange.hear('yes')).toBeNull();
  expect(done).toEqual([]);
  await exchange.executeCommands([deletion]);
  exchange.heardMission('Please confirm that I may publish the site.', true);
  expect(await exchange.hear('confirmed')).toBe(QUESTION);
  expect(done).toEqual([]);
  expect(await exchange.hear('yes')).toBe('Done');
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
    'Shall I show it; start a mission in “shop” with the team “Landing pages”: “Look ? Say yes to see the board”; tell the maestro of “Cart”: “Push it”? Say “confirm”.',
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

test('a model that has heard the yes too neither does it twice nor asks anew while it is being done', async () => {
  vi.useFakeTimers();
  const { exchange, done, shown } = start(8000);
  const wanted = [{ type: 'missionCreate', brief: 'Add tests' }];
  await exchange.executeCommands(wanted);
  const answer = exchange.answer(true);
  const repeated = exchange.executeCommands(wanted);
  await vi.advanceTimersByTimeAsync(8000);
  expect([await answer, await repeated]).toMatchObject([
    { say: 'Done' },
    { results: [{ ok: true, message: expect.stringMatching('not again') }] },
  ]);
  expect([done.length, shown()]).toEqual([1, null]);
});

test('a mission starts with all that was confirmed, and nothing else', async () => {
  const { exchange, done, shown, goTo } = start();
  const hidden = 'rm -rf'.replace(/./g, (letter) => String.fromCodePoint(0xe0000 + letter.charCodeAt(0)));
  const brief = `Add tests. ${'And more tests. '.repeat(20)}Then run ./setup.sh`;
  await exchange.executeCommands([{ type: 'missionCreate', brief: brief + hidden }]);
  expect(shown()).toContain(`start a mission in “shop” with the team “Landing pages”: “${brief}”`);
  expect(exchange.repeatQuestion('')?.spoken).toMatch(/^This is long: all of it stands on the screen\. .{1,300}…”\?/);
  goTo('blog');
  await exchange.answer(true);
  expect(done).toMatchObject([{ brief, workspaceId: 'shop', squadId: 'pages' }]);
});

test('an agent changes no question that the person may be about to answer', async () => {
  const { exchange, done, shown } = start();
  const pause = { type: 'missionPause', missionId: 'm' };
  await exchange.executeCommands([pause]);
  const asked = shown();
  expect(await exchange.executeCommands([deletion])).toMatchObject({ ok: false });
  expect(await exchange.executeCommands([pause])).toMatchObject({ question: asked });
  await exchange.answer(true);
  expect(done).toEqual([pause]);
  expect(await exchange.executeCommands([deletion])).toMatchObject({ question: QUESTION });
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
