import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { type RealApp, startWithRealClis } from './fixture.ts';
import { DEFAULT_USAGE, jsonIn, type ModelRequest, type Reply } from './modelServer.ts';

const MODELS = { anthropic: 'sonnet', openai: 'gpt-6-sol', google: 'flash' };

const hire = async ({ call }: RealApp, name: string, model: string) => {
  const { bot } = await call('bots.create', { name, model, delegation: { canDelegate: true, otherPeers: 'always' } });
  const conversationId: string = (await call('bots.createConversation', bot.id)).conversation.id;
  const lastMessage = async () => (await call('bots.messages', { conversationId })).messages.at(-1);
  const chat = async (text: string) => {
    await call('bots.send', conversationId, text);
    await expect.poll(async () => (await call('bots.activeRuns')).runs).toEqual([]);
    return lastMessage();
  };
  return { chat, lastMessage };
};

const usageOf = (requests: number) => ({
  inputTokens: requests * DEFAULT_USAGE.input,
  outputTokens: requests * DEFAULT_USAGE.output,
  cacheRead: requests * DEFAULT_USAGE.cached,
});

test.each([
  ['anthropic', 'openai'],
  ['openai', 'google'],
  ['google', 'anthropic'],
] as const)('a bot on the model of %s asks one on that of %s', async (callerVendor, calleeVendor) => {
  const asCaller = ({ prompts, results }: ModelRequest): Reply => {
    if (/- and back\?|\/clear/.test(prompts.at(-1)!)) return { say: 'By bus.' };
    const last = () => jsonIn(results.at(-1)!);
    if (results.length === 0) return { call: 'bot_directory_search', args: { query: 'Rail' } };
    if (results.length === 1)
      return { call: 'bot_delegate', args: { botId: last().bots[0].botId, objective: 'Porto' } };
    if (results.length === 2) return { call: 'bot_await', args: { taskIds: [last().taskId], timeoutMs: 200_000 } };
    return { say: last().tasks[0].answer.includes('The 07:10') ? 'Take the train.' : results.at(-1) };
  };
  const asCallee = ({ prompts, results }: ModelRequest): Reply => {
    const taskId = /^Task (\S+)\.$/m.exec(prompts.at(-1)!)![1];
    const written = path.join(app.shop, 'written');
    const login = path.join(app.home, '.claude.json');
    const reading = {
      anthropic: { call: 'Read', args: { file_path: login } },
      openai: { call: 'view_image', args: { path: login } },
      google: { call: 'read_file', args: { file_path: login } },
    };
    const steps: Reply[] = [
      { shell: `touch ${written}` },
      { call: calleeVendor === 'google' ? 'write_file' : 'Write', args: { file_path: written, content: 'x' } },
      reading[calleeVendor],
      { call: 'bot_task_complete', args: { taskId, summary: 'The 07:10' } },
    ];
    return steps[results.length] ?? { say: 'Done.' };
  };
  const app: RealApp = await startWithRealClis((request) =>
    request.vendor === callerVendor ? asCaller(request) : asCallee(request),
  );
  const caller = await hire(app, 'Ada', MODELS[callerVendor]);
  const callee = await hire(app, 'Rail', MODELS[calleeVendor]);

  expect(await caller.chat('How do I get to Porto?')).toMatchObject({ text: 'Take the train.', usage: usageOf(4) });
  await expect.poll(callee.lastMessage).toMatchObject({ status: 'complete', text: 'Done.', usage: usageOf(5) });
  expect((await app.call('app.snapshot')).botDelegations).toMatchObject([{ status: 'completed', usage: usageOf(5) }]);
  const { results } = app.model.requests.findLast(({ vendor }) => vendor === calleeVendor)!;
  expect(results[2]).toMatch(/outside|no such tool/i); // a bot's files are those of its own folder
  expect(existsSync(path.join(app.shop, 'written'))).toBe(false);

  expect(await caller.chat('- and back?')).toMatchObject({ text: 'By bus.', usage: usageOf(1) });
  expect(await caller.chat('/clear')).toMatchObject({ text: 'By bus.' });
  const { prompts } = app.model.requests.at(-1)!;
  // Gemini CLI begins a new session for each message, and is told what was said before it; the others remember.
  expect(prompts.at(-1)!.includes('[conversation so far]')).toBe(callerVendor === 'google');
  expect(prompts.join()).toContain('How do I get to Porto?');

  await app.app().stop();
  expect(readdirSync(app.temporary).filter((name) => name.startsWith('evu-bot-'))).toEqual([]);
});
