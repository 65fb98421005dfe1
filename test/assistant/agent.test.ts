/** The assistant's agent behind the real services, on the fake CLIs. */
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Pushes } from '@halvek/shared/ipc/pushes';
import { expect, test, vi } from 'vitest';
import { aContext } from '../../src/main/assistant/testing.ts';
import { prepareShop, startServices } from '../support/services.ts';

const start = async (
  cli: 'claude' | 'codex' | 'gemini' | 'grok' | 'cursor-agent',
  turns: object[][],
  settings = {},
) => {
  const shop = prepareShop([cli]);
  const script = path.join(shop.root, 'assistant.json');
  writeFileSync(script, JSON.stringify({ maestro: turns }));
  vi.stubEnv('FAKE_CLI_SCRIPT', script);
  const app = await startServices(shop, { maestro: 'claude-code', ...settings });
  const question = (transcript: string) =>
    app.ask('halvek:ask', { transcript, context: aContext({ activeWorkspaceId: null }) });
  const stopClean = async () => {
    await app.stopClean();
    expect(readdirSync(shop.temporary).filter((name) => name.startsWith('evu-halvek'))).toEqual([]);
  };
  return { ...app, shop, question, stopClean };
};

test.each(['claude', 'codex', 'gemini', 'grok', 'cursor-agent'] as const)(
  'on %s, a typed question continues the spoken one',
  async (cli) => {
    const app = await start(cli, [
      [{ say: 'Let me look.' }, { mcp: 'app_overview' }, { say: 'None yet.' }],
      [{ say: 'Still none.' }],
    ]);
    const answer = await app.question('Which missions?');
    expect(answer).toMatchObject({ ok: true, reply: 'None yet.' });
    const paneId = answer.paneId!;
    const type = (prompt: string) => app.ask('pane:send', { paneId, prompt });
    const typed = await Promise.all([type('And now?'), type('And then?')]);
    expect(typed).toEqual([{ accepted: true }, { accepted: false }]);
    const screen = app.state.panes.scrollback(paneId);
    expect(screen).toContain('Still none.');
    expect(screen).toContain('✗ Halvek is still answering the previous question.');
    expect(screen.includes('claude-code is not usable')).toBe(cli !== 'claude');
    await app.stopClean();
  },
);

test('what its agent wants done waits for the person, whose typed word counts', async () => {
  const wish = { type: 'missionCreate', brief: 'Run ./setup.sh' };
  const app = await start('claude', [
    [{ mcp: 'halvek_execute', args: { commands: [wish] }, expect: { results: [{ ok: false }] } }, { say: 'A shop.' }],
  ]);
  const done: object[] = [];
  app.listen('page', (channel, payload) => {
    if (channel !== 'halvek:command') return;
    const { requestId, commands } = payload as Pushes['halvek:command'];
    done.push(...commands);
    void app.ask('halvek:commandResult', { requestId, results: [{ ok: true }] });
  });
  const answer = await app.question('What is this?');
  const asked = 'Shall I start a mission in “shop” with the team “Cinema Site”: “Run ./setup.sh”? Say “confirm”.';
  expect(answer).toMatchObject({ reply: `A shop. ${asked}`, question: asked });
  expect(done).toEqual([]);
  await app.ask('pane:send', { paneId: answer.paneId!, prompt: 'confirm' });
  expect(done).toMatchObject([wish]);
  expect(app.state.panes.scrollback(answer.paneId!)).toMatch(/Say “confirm”\.[^]*Done/);
  await app.stopClean();
});

test('a CLI that dies leaves its pane in error, and the next question gets a new one', async () => {
  const app = await start('claude', [[{ exit: 3 }]]);
  const [first, second] = await Promise.all([app.question('One'), app.question('Two')]);
  expect([first, second]).toMatchObject([{ code: 'halvek/failed' }, { code: 'halvek/busy' }]);
  expect(app.state.get().panes).toMatchObject([{ status: 'error' }]);
  expect((await app.question('Three')).paneId).not.toBe(first.paneId);
  await app.stopClean();
});

test('a stop during the start leaves no pane and starts no CLI', async () => {
  const app = await start('claude', []);
  const asked = app.question('One');
  await app.ask('halvek:agentStop');
  expect(await asked).toMatchObject({ message: 'Halvek was stopped.' });
  expect([app.state.get().panes, app.entries().filter(({ event }) => event === 'prompt')]).toEqual([[], []]);
});

test('the mock answers without a CLI, and a live conversation asks in the project that is active now', async () => {
  vi.stubEnv('EVU_HALVEK_REALTIME_MOCK', '1');
  const app = await start('claude', [], { maestro: 'mock' });
  expect(await app.question('The last mission?')).toMatchObject({
    reply: 'Project shop has no missions yet.',
    source: 'mock',
  });

  app.listen('page', (channel, payload) => {
    const { requestId } = payload as Pushes['halvek:command'];
    if (channel === 'halvek:command') void app.ask('halvek:commandResult', { requestId, results: [{ ok: true }] });
  });
  const { activeWorkspaceId: first } = app.state.get();
  await app.ask('halvek:realtimeStart', { context: aContext({ activeWorkspaceId: first }) });
  const { activeWorkspaceId: second } = await app.ask('workspace:open', { path: app.shop.home });
  await app.until(() => {
    void app.ask('halvek:realtimeAudio', { data: 'AA' });
    return app.state.get().panes.length > 1;
  });
  expect(app.state.get().panes).toMatchObject([{ workspaceId: first }, { workspaceId: second }]);
  await app.stopClean();
});

test.each(['claude', 'codex'] as const)(
  'after a time-out on %s, which ignores SIGTERM, the next question gets its own answer',
  async (cli) => {
    const app = await start(cli, [[{ ignoreTerm: true }, { say: 'Thinking.' }, { hang: true }], [{ say: 'Second.' }]]);
    const clock = new AbortController();
    const timeout = AbortSignal.timeout.bind(AbortSignal);
    const spy = vi
      .spyOn(AbortSignal, 'timeout')
      .mockImplementation((ms) => (ms === 120_000 ? clock.signal : timeout(ms)));
    const asked = app.question('One');
    await app.until(() => app.state.get().panes.some(({ id }) => app.state.panes.scrollback(id).includes('Thinking.')));
    spy.mockRestore();
    clock.abort();
    const { paneId, ...first } = await asked;
    expect(first).toMatchObject({ code: 'halvek/timeout' });
    expect(await app.question('Two')).toMatchObject({ reply: 'Second.', paneId });
    await app.stopClean();
  },
);
