import { existsSync, readFileSync, statSync } from 'node:fs';
import { expect, test } from 'vitest';
import { isRunning } from '../support/isRunning.ts';
import { prepareShop, type Scenario, startServices } from '../support/services.ts';

const response = (id: string) =>
  JSON.stringify({
    type: 'assistant',
    message: { id, content: [], usage: { input_tokens: 1000, output_tokens: 1 } },
  });

/** `$P` and `$R` are the panes of the developer and the reviewer. */
const scenario: Scenario = {
  maestro: [
    [
      {
        mcp: 'tools/list',
        expect: {
          count: 78,
          tools: { pane_create: true, agent_report: null, halvek_execute: null, context_search: true },
        },
      },
      { usage: [1000, 960] }, // with the output of the two responses that are printed by hand: in the CLI's own sum, it is all of them
      { run: 'test "$MCP_TOOL_TIMEOUT" = 900000' },
      {
        mcp: 'harness_detect',
        expect: {
          maestro: { backend: 'claude-code', adapter: 'claude', model: 'sonnet' },
          defaultAdapter: null,
          dispatchHint: 'Only "claude" is usable: keep every pane on it and pick the model by tier/cost.',
        },
      },
      { mcp: 'project_memory_read', expect: { content: '', empty: true } },
      {
        mcp: 'git_worktree_create',
        args: { branch: 'mission/greeting' },
        expect: { path: '$worktrees/mission-greeting', head: '$commit' },
        save: { worktree: 'path' },
      },
      {
        mcp: 'mission_plan_set',
        args: {
          missionId: '$mission',
          tasks: [{ title: 'Build the greeting page' }, { title: 'Test the greeting page' }],
        },
        expect: { tasks: [{ title: 'Build the greeting page' }, { title: 'Test the greeting page' }] },
        save: { build: 'tasks.0.taskId', test: 'tasks.1.taskId' },
      },
      {
        mcp: 'mission_rename',
        args: { missionId: '$mission', name: 'Shop greeting page' },
        expect: { name: 'Shop greeting page' },
      },
      {
        mcp: 'board_columns_set',
        args: {
          missionId: '$mission',
          columns: ['Backlog', 'In development', 'Waiting for QA', 'In test', 'Bug', 'Done'],
        },
        expect: {
          columns: ['backlog', 'dev', 'qa_wait', 'qa_test', 'bug', 'done'].map((role, order) => ({ role, order })),
        },
        save: {
          backlog: 'columns.0.columnId',
          dev: 'columns.1.columnId',
          waiting: 'columns.2.columnId',
          testing: 'columns.3.columnId',
          bug: 'columns.4.columnId',
          done: 'columns.5.columnId',
        },
      },
      {
        mcp: 'board_card_create',
        args: { missionId: '$mission', columnId: '$backlog', type: 'task', title: 'Greeting page' },
        expect: { order: 0, warning: null },
        save: { card: 'cardId' },
      },
      // One response, told twice.
      { print: `${response('twice')}\n${response('twice')}\n` },
      {
        mcp: 'pane_create',
        args: { agentId: 'pilot', cardId: '$card' },
        expect: { label: 'pane-812', adapter: 'claude', model: 'fable', cwd: '$worktree', needsAnswer: false },
        save: { P: 'paneId' },
      },
      {
        mcp: 'pane_create',
        args: { agentId: 'reviewer' },
        expect: { label: 'pane-813', model: 'opus', cwd: '$worktree' },
        save: { R: 'paneId' },
      },
      { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$P' } },
      { mcp: 'mission_task_update', args: { taskId: '$build', status: 'running', paneId: '$P' } },
      {
        mcp: 'pane_send',
        args: { paneId: '$P', prompt: 'Build greeting.html with a greeting.' },
        expect: { sent: true },
      },
      { mcp: 'pane_status', args: { paneId: '$P' }, expect: { status: { $match: '^(thinking|tool_use)$' } } },
      { mark: 'seen' },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$P'], timeoutMs: 60_000, settleMs: 0 },
        expect: {
          timedOut: false,
          reports: [{ status: 'done', paneLabel: 'pane-812' }],
          board: { waitingForQa: [{ cardId: '$card', assigneePaneId: '$R' }] },
          cost: { maxUsd: 5 },
        },
      },
      // A warning on the other output comes in the middle of a response.
      { print: response('halves').slice(0, 40) },
      { run: 'echo "a warning" >&2' },
      { wait: 50 },
      { print: `${response('halves').slice(40)}\n` },
      {
        mcp: 'git_status',
        args: { cwd: '$worktree' },
        expect: { status: { $match: '"branch": "mission/greeting"[^]*"created": \\[[^\\]]*"greeting.html"' } },
      },
      {
        mcp: 'git_merge',
        args: { from: 'mission/greeting' },
        expect: { ok: false, code: 'MERGE_CONFLICT', message: { $match: '/mission-greeting has 1 file' } },
      },
      { run: 'test ! -e greeting.html && test $(git rev-parse main) = $commit' },
      { mcp: 'pane_send', args: { paneId: '$R', prompt: 'Test the greeting page.' } },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$R'], settleMs: 0 },
        within: 30_000, // it also returns when the board changes and somebody has nothing to do
        expect: {
          reports: [{ status: 'failed', paneLabel: 'pane-813' }],
          board: { bugs: [{ cardId: '$card', assigneePaneId: '$P' }] },
          fleet: { bugsNoOwner: [], nudge: null },
        },
      },
      { mcp: 'pane_send', args: { paneId: '$P', prompt: 'Commit the page.' } },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$P'] },
        expect: { userMessages: ['[USER MESSAGE DURING MISSION] Use a friendly tone.'] },
      },
      { mark: 'heard' },
      { await: 'committed' },
      { wait: 2000 },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$P'], settleMs: 0 },
        expect: { reports: [{ status: 'done', summary: 'Committed' }] },
      },
      { usage: [1000, 320] },
      { mcp: 'pane_send', args: { paneId: '$R', prompt: 'Test the page again.' } },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$R'], settleMs: 0 },
        within: 30_000, // it also returns when the board changes and somebody has nothing to do
        expect: { reports: [{ status: 'done', summary: 'PASS' }] },
      },
      {
        mcp: 'board_card_move',
        args: { cardId: '$card', columnId: '$done' },
        expect: { columnId: '$done', handoff: null, warning: null },
      },
      { mcp: 'board_card_update', args: { cardId: '$card', note: 'Delivered and tested' } },
      { mcp: 'mission_task_update', args: { taskId: '$build', status: 'done' } },
      { mcp: 'mission_task_update', args: { taskId: '$test', status: 'done' } },
      {
        mcp: 'git_diff',
        args: { ref: 'HEAD...mission/greeting' },
        expect: { diff: { $match: 'greeting.html' } },
      },
      {
        mcp: 'git_merge',
        args: { from: 'mission/greeting' },
        expect: { message: 'mission/greeting → main', into: 'main' },
      },
      { run: 'test $(git branch --show-current) = main && test -e greeting.html && test ! -e .evu' },
      {
        mcp: 'project_memory_note',
        args: { section: 'Conventions', content: 'Pages live in the repository root.' },
      },
      { run: 'shopt -s dotglob; set -- .evu/memory/*; test "$*" = .evu/memory/PROJECT.md' },
      ...['$P', '$R'].flatMap((paneId) => [
        { mcp: 'pane_wait', args: { paneId }, expect: { status: 'idle' } },
        { mcp: 'pane_close', args: { paneId }, expect: { closed: true } },
      ]),
      { usage: [1000, 320] },
      {
        mcp: 'mission_finish',
        args: { missionId: '$mission', summary: 'Greeting page delivered' },
        expect: { ok: false, code: 'USER_CONFIRMATION_REQUIRED' },
      },
      {
        mcp: 'ask_user',
        args: { question: 'Close the mission?', choices: ['Encerrar', 'Continuar'], closeMission: true },
        expect: { asked: true, spoken: false },
      },
    ],
    [
      {
        mcp: 'board_card_create',
        args: { missionId: '$mission', columnId: '$backlog', type: 'task', title: 'Leftover' },
        save: { leftover: 'cardId' },
      },
      {
        mcp: 'mission_finish',
        args: { missionId: '$mission', summary: 'Greeting page delivered' },
        expect: { ok: false, code: 'OPEN_CARDS', message: { $match: '"Leftover" \\(Backlog\\)' } },
      },
      { mcp: 'board_card_delete', args: { cardId: '$leftover' } },
      {
        mcp: 'mission_finish',
        args: { missionId: '$mission', summary: 'Greeting page delivered' },
        expect: { usd: 0.052 },
      },
    ],
  ],

  pilot: [
    [
      {
        mcp: 'tools/list',
        expect: {
          count: 13,
          tools: {
            board_read: true,
            board_card_update: true,
            board_card_move: true,
            board_card_attach: true,
            board_card_ask: true,
            agent_report: true,
            skill_search: true,
            skill_install: true,
          },
        },
      },
      { await: 'seen' }, // a fast machine would be done before the maestro looks
      { mcp: 'pane_create', expect: { ok: false, message: { $match: '^\\[MAESTRO_ONLY\\] ' } } },
      {
        mcp: 'board_card_move',
        args: { cardId: '$card', columnId: '$dev' },
        expect: { assigneePaneId: '$P', handoff: null },
      },
      { write: 'greeting.html', text: '<h1>Hello</h1>' },
      { write: '.evu/evidence/greeting.png', text: 'a picture' },
      {
        mcp: 'board_read',
        within: 10_000, // the reviewer has no card yet, and works in the same folder
        expect: {
          cards: [{ attachments: [{ title: 'Evidence: greeting.png', mimeType: 'image/png', addedBy: 'pane-812' }] }],
        },
      },
      {
        mcp: 'board_card_update',
        args: { cardId: '$card', title: 'x' },
        expect: { ok: false, code: 'BOARD_FIELD_FORBIDDEN' },
      },
      { mcp: 'board_card_update', args: { cardId: '$card', docs: 'A page with a greeting.', note: 'page written' } },
      {
        mcp: 'board_card_move',
        args: { cardId: '$card', columnId: '$waiting' },
        expect: {
          assigneePaneId: '$R',
          handoff: { role: 'qa_wait', assigneePaneId: '$R', previousAssigneePaneId: '$P' },
          reviewerLoad: [{ paneId: '$R', cards: 1 }],
          securityLoad: [],
          warning: null,
        },
      },
      { usage: [300, 250] },
      {
        mcp: 'agent_report',
        args: { status: 'done', summary: 'Greeting page written', cardId: '$card' },
        expect: { delivered: true, hint: 'Report delivered to the maestro.' },
      },
    ],
    [
      { await: 'heard' },
      { run: 'git add greeting.html && git commit -qm "Add a greeting"' },
      {
        mcp: 'board_card_move',
        args: { cardId: '$card', columnId: '$waiting' },
        expect: { handoff: { role: 'qa_wait', assigneePaneId: '$R' } },
      },
      { usage: [200, 150] },
      { mcp: 'agent_report', args: { status: 'done', summary: 'Committed', cardId: '$card' } },
      { mark: 'committed' },
    ],
  ],

  reviewer: [
    [
      { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$testing' }, expect: { handoff: null } },
      { run: 'test -z "$(git log --oneline main..mission/greeting)"' },
      {
        mcp: 'board_card_move',
        args: { cardId: '$card', columnId: '$bug' },
        expect: { handoff: { role: 'bug', assigneePaneId: '$P', previousAssigneePaneId: '$P' } },
      },
      { usage: [300, 250] },
      { mcp: 'agent_report', args: { status: 'failed', summary: 'greeting.html is not committed', cardId: '$card' } },
    ],
    [
      { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$testing' } },
      { run: 'echo "all fine" > $root/qa.txt' },
      {
        mcp: 'board_card_attach',
        args: { cardId: '$card', path: '$root/qa.txt', title: 'QA report' },
        expect: { path: { $match: '/board-attachments/$mission/[^/]+/[^/]+$' } },
      },
      { mcp: 'board_card_update', args: { cardId: '$card', note: 'PASS' } },
      { usage: [200, 150] },
      { mcp: 'agent_report', args: { status: 'done', summary: 'PASS', cardId: '$card' } },
    ],
  ],
};

test('a mission from its brief to the merge, and the next one in the same project', async () => {
  const shop = prepareShop();
  const app = await startServices(shop, { maestroModel: 'sonnet' });
  const { id } = await app.createMission(scenario, { maxUsd: 5 });
  expect(app.mission(id)).toMatchObject({
    name: 'Add a greeting page',
    status: 'draft',
    maestro: 'claude-code',
    usd: 0,
    worktree: null,
  });
  expect(app.state.get().panes).toEqual([]);

  await app.ask('mission:start', { missionId: id });
  expect(app.state.get().panes).toMatchObject([{ label: 'pane-811', engine: 'maestro', model: 'sonnet' }]);
  const start = await app.until(() => app.entries().find(({ args }) => args?.includes('-p')));
  const [servers, prompt] = ['--mcp-config', '--append-system-prompt-file'].map(
    (flag) => start.args![start.args!.indexOf(flag) + 1]!,
  );
  expect(start).toMatchObject({ cwd: shop.shop });
  expect(start.args!.join(' ')).toBe(
    `-p --input-format stream-json --mcp-config ${servers} --append-system-prompt-file ${prompt} --disallowedTools Write,Edit,NotebookEdit,Bash,EnterWorktree,Workflow,ScheduleWakeup,ReportFindings --setting-sources user --permission-mode bypassPermissions --add-dir ${shop.shop} --output-format stream-json --verbose --include-partial-messages --model sonnet`,
  );
  expect([servers!, prompt!].map((file) => statSync(file).mode & 0o777)).toEqual([0o600, 0o600]);
  expect(readFileSync(prompt!, 'utf8')).toMatch(
    /^You are the MAESTRO of a multi-agent cockpit\. You do NOT write code\./,
  );

  // The user writes while the maestro waits for the developer.
  const waits = () => app.screen(id).split('wait for the panes').length - 1;
  await app.until(() => waits() === 3 && app.pane('pane-812')!.status === 'thinking');
  await app.chat.sendUserMessage(id, 'Use a friendly tone.');

  await app.until(() => app.mission(id).retiredUsd > 0.025);
  const executors = app.entries().filter(({ args }) => args?.includes('--session-id'));
  expect(executors.map(({ args }) => args!.join(' '))).toEqual([
    expect.stringMatching(
      /^--model fable --session-id [\w-]{36} --effort high --mcp-config \S+ --permission-mode bypassPermissions --settings \S+$/,
    ),
    expect.stringMatching(/^--model opus /),
  ]);
  await expect.poll(() => executors.some(({ pid }) => isRunning(pid!)), { timeout: 3000 }).toBe(false);

  await app.until(() => app.screen(id).includes('? Close the mission?'));
  expect(app.notices.at(-1)).toBe('Close the mission? Options: Close, Continue.');
  expect(app.mission(id).closeAskedAt).not.toBeNull();
  expect(await app.ask('mission:sendMessage', { missionId: id, text: 'Encerrar' })).toEqual({ accepted: true });
  expect(app.mission(id)).toMatchObject({ closeAskedAt: null, closeConfirmedAt: expect.any(Number) });

  await app.until(() => app.state.get().panes[0]!.status === 'done');
  expect(app.entries().flatMap(({ event, text }) => (event === 'start' ? [] : [text]))).toEqual([
    [
      `missionId: ${id}`,
      '',
      "USER'S BRIEF:",
      'Add a greeting page to the shop',
      '',
      'Cost ceiling for this mission: $5.00. The app aborts automatically if it is exceeded.',
    ].join('\n'),
    'Build greeting.html with a greeting.',
    expect.stringMatching(/^You review diffs.*Test the greeting page\.\n\nAny role, your task, how to validate/s),
    'Commit the page.',
    'Test the page again.',
    '[USER MESSAGE DURING MISSION] Encerrar',
  ]);
  const { panes, tasks, boardCards, boardColumns } = app.state.get();
  const delivered = {
    status: 'done',
    name: 'Shop greeting page',
    summary: 'Greeting page delivered',
    worktree: 'mission/greeting',
    usd: 0.052,
    inputTokens: 6000,
    outputTokens: 2400,
    retiredUsd: 0.03,
    abortedByBudget: false,
  };
  expect(app.mission(id)).toMatchObject(delivered);
  expect(panes).toMatchObject([{ label: 'pane-811', status: 'done' }]);
  expect(tasks.map(({ status }) => status)).toEqual(['done', 'done']);
  expect(boardCards).toMatchObject([
    {
      columnId: boardColumns.find(({ title }) => title === 'Done')!.id,
      assigneePaneId: null,
      docs: 'A page with a greeting.',
      activity: expect.arrayContaining([
        expect.objectContaining({ actor: 'maestro', message: 'updated assignee' }),
        expect.objectContaining({ actor: 'pane-812', message: 'page written' }),
      ]),
    },
  ]);
  const chat = app.chat.list(id, 0, 100).map(({ text }) => text);
  expect(chat.slice(0, 4)).toEqual([
    'Add a greeting page to the shop',
    'Mission is now planning.',
    'Mission is now running.',
    '1. Build the greeting page\n2. Test the greeting page',
  ]);
  expect(chat.at(-1)).toBe('Greeting page delivered');
  const workOf = async (agentId: string) => (await app.ask('evolution:executions', { agentId })).executions;
  expect(await workOf('pilot')).toMatchObject([
    {
      outcome: 'partial',
      deliveries: 2,
      retries: 1,
      rework: 1,
      qaFailed: 1,
      qaPassed: 1,
      agentCorrections: 1,
      usd: expect.closeTo(0.02, 6),
    },
  ]);
  expect(await workOf('reviewer')).toMatchObject([{ outcome: 'success' }, { outcome: 'success' }]);
  await app.stopClean();
  expect(existsSync(`${shop.shop}-worktrees/mission-greeting`)).toBe(true);

  // After a restart
  const again = await startServices(shop);
  expect(again.mission(id)).toMatchObject({ ...delivered, retiredUsd: 0.052 });
  expect(again.state.get()).toMatchObject({ panes: [], boardCards, tasks });

  const next = await again.createMission({
    maestro: [
      [
        { mcp: 'git_worktree_create', args: { branch: 'mission/next' } },
        { run: 'cd $worktrees/mission-next && echo more > more.html && git add . && git commit -qm More' },
        { mcp: 'git_merge', args: { from: 'mission/next' } },
        { run: 'test -e more.html && test -e .evu && echo changed > README.md' },
        {
          mcp: 'git_merge',
          args: { from: 'mission/next' },
          expect: {
            ok: false,
            message: { $match: '^The working tree has 1 file\\(s\\) \\(README\\.md\\) with uncommitted changes\\. ' },
          },
        },
        { say: 'Merged.' },
      ],
    ],
  });
  await again.ask('mission:start', { missionId: next.id });
  await again.until(() => again.screen(next.id).includes('Merged.'));
  const briefing = again.entries().findLast(({ event }) => event === 'prompt')!.text;
  expect(briefing).toContain('[PROJECT MEMORY — what is already known about this project]');
  expect(briefing).toContain('Pages live in the repository root.');
  await again.stopClean();
});
