import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { AUTHOR, startWithRealClis } from './fixture.ts';
import { DEFAULT_USAGE, jsonIn, type ModelRequest, type Reply } from './modelServer.ts';

const WRITING_TOOLS = ['Write', 'Edit', 'Bash', 'EnterWorktree', 'write_file', 'replace', 'run_shell_command'];

/** Each step is given what the tools have answered in the steps before it. */
type Steps = ((...results: any[]) => Reply)[];
const play = (steps: Steps, { results }: ModelRequest): Reply =>
  steps[results.length]?.(...results.map((text) => (text.includes('"ok"') ? jsonIn(text) : text))) ?? { say: 'Done.' };

test.each([
  ['claude-code', 'codex'],
  ['codex', 'gemini'],
  ['gemini', 'claude'],
])('%s leads %s through a mission', async (maestro, adapter) => {
  let missionId = '';
  let card = { cardId: '', columnId: '' };
  let doneColumn = '';
  const task = 'EXECUTOR: add the greeting.\nCommit it.\nThen report.';

  const leader: Steps = [
    () => ({ call: 'git_worktree_create', args: { branch: 'mission/greeting' } }),
    () => ({ call: 'board_columns_set', args: { missionId, columns: ['Backlog', 'In development', 'Done'] } }),
    (_, { columns }) => ({
      call: 'board_card_create',
      args: { missionId, columnId: columns[0].columnId, type: 'task', title: 'Greeting' },
    }),
    (tree, { columns }, { cardId }) => {
      card = { cardId, columnId: columns[1].columnId };
      doneColumn = columns.at(-1).columnId;
      return { call: 'pane_create', args: { adapter, cwd: tree.path, cardId } };
    },
    (...seen) => ({ call: 'board_card_update', args: { cardId: card.cardId, assigneePaneId: seen[3].paneId } }),
    (...seen) => ({ call: 'pane_send', args: { paneId: seen[3].paneId, prompt: task } }),
    (...seen) => ({ call: 'pane_wait_any', args: { paneIds: [seen[3].paneId], settleMs: 0 } }),
    (...seen) => ({ call: 'pane_wait', args: { paneId: seen[3].paneId } }),
    (...seen) => ({ call: 'pane_read', args: { paneId: seen[3].paneId } }),
    (...seen) => ({ call: 'pane_close', args: { paneId: seen[3].paneId } }),
    () => ({ call: 'git_merge', args: { from: 'mission/greeting' } }),
    () => ({ call: 'board_card_move', args: { ...card, columnId: doneColumn } }),
    () => ({ call: 'ask_user', args: { question: 'Close the mission?', closeMission: true } }),
  ];
  const closing: Steps = [() => ({ call: 'mission_finish', args: { missionId, summary: 'Delivered' } })];
  const executor: Steps = [
    () => ({ call: 'board_card_move', args: card }),
    () => ({ shell: 'echo Hello > greeting.txt && git add . && git commit -qm "Greet the customer"' }),
    () => ({ call: 'agent_report', args: { status: 'done', summary: 'Greeting committed', cardId: card.cardId } }),
    () => ({ say: 'The greeting is in its place.' }),
  ];
  const isExecutor = ({ prompts }: ModelRequest) => prompts.some((prompt) => prompt.includes('EXECUTOR:'));
  const isClosing = ({ prompts }: ModelRequest) => prompts.at(-1)!.includes('[USER MESSAGE DURING MISSION]');
  const { app, call, git, home, model, showCockpit, temporary, workspaceId } = await startWithRealClis((request) =>
    play(isExecutor(request) ? executor : isClosing(request) ? closing : leader, request),
  );
  const geminiSettings = () => readFileSync(path.join(home, '.gemini/settings.json'), 'utf8');
  const before = geminiSettings();
  const ofMaestro = () => model.requests.filter((request) => !isExecutor(request));
  const maestroPane = async () => (await call('app.snapshot')).panes.find(({ engine }: any) => engine === 'maestro');

  await call('settings.set', { maestro });
  const input = { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Add a greeting' };
  ({ id: missionId } = await call('mission.create', input));
  await call('mission.start', missionId);
  await showCockpit();
  const lastOfTurn = () => ofMaestro().find(({ results }) => results.length === leader.length);
  await expect.poll(lastOfTurn, { timeout: 200_000 }).toBeDefined();
  const results = lastOfTurn()!.results.map(jsonIn);
  expect(results[8].output).toContain('The greeting is in its place.');
  const [moved, , reported] = model.requests.findLast(isExecutor)!.results;
  expect([...results, jsonIn(moved!), jsonIn(reported!)].filter(({ ok }) => !ok)).toEqual([]);
  expect(results[6].reports).toMatchObject([{ status: 'done', summary: 'Greeting committed' }]);
  expect(model.requests.find(isExecutor)!.prompts.at(-1)).toContain(task);
  expect(git('log', '-1', '--format=%s, %an <%ae>', '--', 'greeting.txt')).toBe(
    `Greet the customer, ${AUTHOR.name} <${AUTHOR.email}>`,
  );
  const episodes = await call('contextEngine.episodes', {});
  expect(episodes.find(({ cardId }: any) => cardId === card.cardId).filesTouched).toEqual([
    { path: 'greeting.txt', mode: 'write' },
  ]);
  expect(lastOfTurn()!.tools.filter((tool) => WRITING_TOOLS.includes(tool))).toEqual([]);

  await call('mission.sendMessage', missionId, 'Encerrar');
  await expect.poll(async () => (await maestroPane()).status).toBe('done');
  const { id, metrics } = await maestroPane();
  const { length } = ofMaestro();
  expect(metrics).toMatchObject({
    inputTokens: length * DEFAULT_USAGE.input,
    outputTokens: length * DEFAULT_USAGE.output,
    cacheRead: length * DEFAULT_USAGE.cached,
  });
  const printedCost = [...(await call('pane.scrollback', id)).data.matchAll(/\$([\d.]+) \(as reported/g)].at(-1)?.[1];
  expect(printedCost).toBe(maestro === 'claude-code' ? metrics.usd.toFixed(4) : undefined);

  await app().stop();
  expect(geminiSettings()).toBe(before);
  expect(readdirSync(path.join(home, '.gemini')).filter((name) => name.includes('evu-'))).toEqual([]);
  expect(existsSync(path.join(home, '.claude/settings.json'))).toBe(false);
  expect(readdirSync(temporary).filter((name) => /^evu-(?:maestro|pane)-/.test(name))).toEqual([]);
});
