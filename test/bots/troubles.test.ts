import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeLogin, installFakeClis } from '../peers/fakeCli/install.ts';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { isRunning } from '../support/isRunning.ts';
import { answers, asksPeer, startTeam } from './team.ts';

test('a CLI that is missing is named, and serves once it is there; the keys of the settings reach it', async () => {
  const { hire, shop, state } = await startTeam([], { openaiApiKey: 'made-up' });
  const [ada, bob] = [await hire('Ada', null), await hire('Bob', 'gpt-6-sol')];
  const reason = 'Claude Code CLI is not usable (not installed). Install it and log in once.';
  expect(await ada.chat('Hi')).toMatchObject({ status: 'error', reason });

  installFakeClis(path.join(shop.root, 'bin'), ['claude', 'codex']);
  fakeLogin(shop.home, 'claude');
  await state.models.refreshClis();
  expect(await ada.chat('Hi')).toMatchObject({ status: 'complete' });
  expect(await bob.chat('Hi')).toMatchObject({ status: 'complete' });
  expect(bob.processes()[0]!.env).toContain('CODEX_API_KEY');
});

test('a failure is an error with its reason, whatever came before it, and the next message works', async () => {
  const { play, hire, stopClean } = await startTeam(['claude', 'grok']);
  play({
    Ada: [
      [{ say: 'Half an' }, { error: 'API Error: 500 The server fell over' }],
      [{ error: 'API Error: 429 Retry after 0' }],
      [{ say: 'At last.' }],
      [{ run: 'echo "Please log in" >&2' }, { exit: 3 }],
      [{ run: `echo "error: unknown option '--restricted'" >&2` }, { exit: 1 }],
      [{ say: 'Back.' }],
    ],
  });
  const ada = await hire('Ada', 'sonnet');
  const reason = 'API Error: 500 The server fell over';
  expect(await ada.chat('One')).toMatchObject({ status: 'error', text: 'Half an', reason });
  expect(await ada.chat('Two')).toMatchObject({ status: 'complete', text: 'At last.' });
  expect(ada.messages().at(-2)).toMatchObject({ errorCode: 'bots/rate-limited', retryAfterSec: 0, text: '' });
  expect(ada.processes()).toHaveLength(2); // the first would have gone on with what was refused
  expect((await ada.chat('Three')).reason).toBe('The bot session exited unexpectedly (code 3): Please log in.');
  expect((await ada.chat('Four')).reason).toMatch(/'--restricted'\. This version of the CLI is too old for the app/);
  expect(await ada.chat('Five')).toMatchObject({ text: 'Back.' });

  const gus = await hire('Gus', 'grok-4.7');
  expect((await gus.chat('é'.repeat(70_000))).reason).toMatch(/^The text is too long for Grok/);
  await stopClean();
});

test('Stop ends a chain whose CLIs ignore the request to end, and keeps what was said', async () => {
  const { play, hire, ask, state, until, events, stopClean } = await startTeam(['claude', 'codex', 'gemini']);
  const stubbornly = (...steps: Step[]): Step[][] => [
    [{ ignoreTerm: true }, ...steps, { say: 'Wait' }, { hang: true }],
  ];
  const delegates = (peer: string) => asksPeer(peer).slice(0, -1);
  play({ Ada: stubbornly(...delegates('Bob')), Bob: stubbornly(...delegates('Cleo')), Cleo: stubbornly() });
  const team = [await hire('Ada', 'sonnet'), await hire('Bob', 'gpt-6-sol'), await hire('Cleo', 'flash')];
  const runId = await team[0]!.send('Go');
  await until(() => events.filter(({ type }) => type === 'message.delta').length === 3);

  await ask('bots:cancel', { runId });
  expect(await team[0]!.replyTo(runId)).toMatchObject({ status: 'canceled', text: 'Wait' });
  expect(state.bots.listBotDelegations().map(({ status }) => status)).toEqual(['canceled', 'canceled']);
  await until(() => !team.some((bot) => isRunning(bot.processes()[0]!.pid!)), 10_000);
  await stopClean();
});

test('a peer that asks back delivers its answer, though its CLI forgets the task between the two', async () => {
  const { play, hire } = await startTeam(['claude', 'gemini']);
  const reply = { mcp: 'bot_task_reply', args: { taskId: '$BobHop', answer: 'To Porto' } };
  const wait = { mcp: 'bot_await', args: { taskIds: ['$BobHop'] }, expect: { tasks: [{ status: 'completed' }] } };
  play({
    Ada: [[...asksPeer('Bob', { status: 'input_required' }), reply, wait, { say: 'At seven.' }]],
    Bob: [[{ mcp: 'bot_task_ask', args: { taskId: '$task', question: 'Where to?' } }], [answers('07:10')]],
  });
  const ada = await hire('Ada', 'sonnet');
  await hire('Bob', 'flash');
  expect(await ada.chat('When is the train?')).toMatchObject({ text: 'At seven.' });
});

test("a peer's picture stands under both replies, and goes with the bot", async () => {
  const { play, hire, ask, shop, until, leftovers } = await startTeam(['claude', 'codex']);
  const draw = { mcp: 'generate_image', server: 'evu-media', args: { prompt: 'a cat' } };
  play(
    { Ada: [asksPeer('Bob', { images: [{ width: 1 }] })], Bob: [[draw, answers('A cat')]] },
    { codex: [[{ image: 'cat.png' }]] },
  );
  const ada = await hire('Ada', 'sonnet');
  const bob = await hire('Bob', 'sonnet', { tools: { canGenerateImages: true } as never });
  const [copy] = (await ada.chat('A cat, please')).images;
  expect(copy).toMatchObject({ alt: 'a cat' });
  expect(await ask('bots:imageRead', { conversationId: ada.conversationId, imageId: copy!.id })).not.toBeNull();
  await until(() => bob.messages().at(-1)!.images.length === 1);

  for (const { id } of [ada, bob]) await ask('bots:delete', { botId: id });
  expect(readdirSync(path.join(shop.root, 'data/generated-images/bots'))).toEqual([]);
  await until(() => leftovers().length === 0);
});
