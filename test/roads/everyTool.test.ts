/** Every tool that agents are offered, called once through the relay that the running app has given them. */
import { writeFileSync } from 'node:fs';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { expect, onTestFinished, test } from 'vitest';
import { publishRepository } from '../../src/main/sources/testSources.ts';
import { startDecisionService } from '../peers/decisionService/server.ts';
import { fakeLogin, installFakeClis } from '../peers/fakeCli/install.ts';
import { differenceOf, valueAt } from '../peers/fakeCli/mcp.ts';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { startWebSite } from '../peers/webSite/server.ts';
import { openWorkspace, prepareProject, startedIn } from '../support/agentsAtWork.ts';
import { freePort } from '../support/companion.ts';
import { lacks } from '../support/systemPackages.ts';
import { slowness, startApp, until } from '../support/window.ts';

/** The maestro, an executor's pane, the assistant, a bot with its four servers, and the colleague that it asks. */
type Caller = 'M' | 'P' | 'A' | 'B' | 'W' | 'I' | 'D' | 'C';

/** In the order in which agents see them, each with those who may call it. */
const TOOLS = `
  pane_list MA, pane_create M, pane_send M, pane_read MA, pane_status M, pane_wait M, pane_wait_any M, mission_inbox M,
  pane_answer M, pane_close M,
  browser_open M, browser_navigate M, browser_read M, browser_click M, browser_type M, browser_press M,
  browser_scroll M, browser_screenshot M, browser_step M, browser_automate M,
  desktop_status M, desktop_screenshot M, desktop_click M, desktop_move M, desktop_type M, desktop_press M,
  desktop_scroll M, desktop_windows M, desktop_window_activate M,
  mission_plan_set M, mission_rename M, mission_task_update M, mission_cost MA, mission_finish M,
  board_columns_set M, board_card_create M, board_card_update MP, board_card_move MP, board_card_attach MP,
  board_card_ask MP, board_card_delete M, board_read MPA, agent_report P,
  context_search MP, context_file_notes MP, context_episodes M, context_fact_assert MP, context_block_read M,
  context_block_append M, context_block_replace M, context_briefing_compile M, context_plan_check M, maestro_yield M,
  context_briefing_read P,
  app_overview MA, mission_detail MA, halvek_execute A,
  git_worktree_create M, git_worktree_list MA, git_diff M, git_status MA, git_merge M,
  memory_set M, memory_get MA, memory_search MA,
  project_memory_read MA, project_memory_note M, project_memory_archive M, project_memory_forget M,
  skill_list MA, skill_view M, skill_attach M,
  skill_review_set M, skill_review_recommend M, skill_review_install M, skill_search P, skill_install P,
  harness_detect MA, preview_services_set M, user_notify M, ask_user M,
  bot_directory_search B, bot_delegate B, bot_await B, bot_task_get B, bot_task_cancel B, bot_task_reply B,
  bot_task_ask B, bot_task_complete B, bot_task_progress B, bot_conversation_read B, bot_file_read B,
  journey_playbook_set B, journey_playbook_extend B, journey_lookup B, journey_list B, journey_track B,
  journey_record B, journey_advance B, journey_update B, contact_opt_outs B,
  bot_skill_list B, bot_skill_run B,
  web_account_list W, web_login_request W, web_login_wait W, web_login_confirm W, web_session_check W, web_page_read W,
  web_page_elements W, web_page_act W, web_page_step W, web_upload_image W, web_page_items W, web_item_detail W,
  web_answer_cards W,
  generate_image MPI,
  evolution_request_analysis M, evolution_status M, evolution_decide M,
  computer_status D, computer_screenshot D, computer_windows D, computer_elements D, computer_activate D,
  computer_click D, computer_move D, computer_type D, computer_key D, computer_scroll D, computer_step D`
  .split(',')
  .map((tool) => tool.trim().split(' ') as [string, string]);

/** A caller, what it calls, and what the answer must hold. "$name" stands for what an earlier answer has given. */
type Call = [Caller, string, object?, { save?: Record<string, string>; expect?: object }?];
const refusal = (code: string) => ({ expect: { ok: false, code } });

const CALLS: Call[] = [
  ['M', 'pane_create', { agentId: 'pilot' }, { save: { pilot: 'paneId' } }],
  ['M', 'pane_list', {}, { expect: { panes: { 0: { missionId: '$mission' } } } }],
  ['M', 'pane_send', { paneId: '$pilot', prompt: 'Ask me.' }, { expect: { sent: true } }],
  ['M', 'pane_wait', { paneId: '$pilot' }, { expect: { status: 'waiting_for_input' } }],
  ['M', 'pane_wait_any', { paneIds: ['$pilot'] }],
  ['M', 'pane_status', { paneId: '$pilot' }, { expect: { needsAnswer: true } }],
  ['M', 'pane_answer', { paneId: '$pilot', choice: 1 }],
  ['M', 'pane_read', { paneId: '$pilot' }, { expect: { output: { $match: 'Fine' } } }],

  ['M', 'browser_open', { url: '$site/long' }, { save: { page: 'paneId' } }],
  ['M', 'browser_navigate', { paneId: '$page', url: '$site/login' }],
  ['M', 'browser_read', { paneId: '$page' }, { expect: { title: 'Sign in' } }],
  ['M', 'browser_click', { paneId: '$page', x: 80, y: 15 }],
  ['M', 'browser_type', { paneId: '$page', text: 'ana' }],
  ['M', 'browser_press', { paneId: '$page', key: 'Tab' }],
  ['M', 'browser_scroll', { paneId: '$page', deltaY: 100 }],
  ['M', 'browser_screenshot', { paneId: '$page' }],
  ['M', 'browser_step', { paneId: '$page', goal: 'Sign in' }],
  ['M', 'browser_automate', { paneId: '$page', mission: 'Sign in' }],

  ['M', 'desktop_status'],
  ['M', 'desktop_screenshot'],
  ['M', 'desktop_click', { x: 10, y: 10 }],
  ['M', 'desktop_move', { x: 20, y: 20 }],
  ['M', 'desktop_windows', {}, { expect: { windows: { 0: { id: 'notes' } }, front: 'notes' } }],
  ['M', 'desktop_type', { text: 'Hello' }],
  ['M', 'desktop_press', { combo: 'ctrl+s' }],
  ['M', 'desktop_scroll', { dy: 2 }],
  ['M', 'desktop_window_activate', { target: 'Calculator' }],

  [
    'M',
    'mission_plan_set',
    { missionId: '$mission', tasks: [{ title: 'Page' }] },
    { save: { task: 'tasks.0.taskId' } },
  ],
  ['M', 'mission_rename', { missionId: '$mission', name: 'A better page' }],
  ['M', 'mission_task_update', { taskId: '$task', status: 'running' }],
  ['M', 'mission_cost', { missionId: '$mission' }],
  ['M', 'mission_finish', { missionId: '$mission', summary: 'Done' }, refusal('OPEN_CARDS')],

  [
    'M',
    'board_columns_set',
    { missionId: '$mission', columns: ['Backlog', 'In development', 'Done'] },
    { save: { backlog: 'columns.0.columnId', dev: 'columns.1.columnId' } },
  ],
  [
    'M',
    'board_card_create',
    { missionId: '$mission', columnId: '$backlog', type: 'task', title: 'Page', assigneePaneId: '$executor' },
    { save: { card: 'cardId' } },
  ],
  ['P', 'board_card_update', { cardId: '$card', note: 'Begun' }],
  ['P', 'board_card_move', { cardId: '$card', columnId: '$dev' }],
  ['P', 'board_card_attach', { cardId: '$card', path: '$picture' }],
  ['P', 'board_card_ask', { cardId: '$card', questions: ['Which colour?'] }],
  ['A', 'board_read', { missionId: '$mission' }, { expect: { cards: { 1: { title: 'Page' } } } }],
  ['P', 'agent_report', { status: 'progress', summary: 'Half of it', cardId: '$card' }],
  ['M', 'context_briefing_compile', { cardId: '$card' }, { expect: { briefing: { text: { $match: 'Page' } } } }],
  ['M', 'board_card_delete', { cardId: '$card' }],
  ['M', 'mission_inbox', {}, { expect: { reports: { 0: { summary: 'Half of it' } } } }],

  ['M', 'context_fact_assert', { kind: 'pitfall', subject: 'Prices', statement: 'Prices are whole cents.' }],
  ['P', 'context_search', { query: 'prices' }, { expect: { hits: { length: 1 } } }],
  ['P', 'context_file_notes', { paths: ['index.html'] }],
  ['M', 'context_episodes', { query: 'page' }],
  ['M', 'context_block_append', { label: 'mission:notes', text: 'Ask Ana' }],
  ['M', 'context_block_replace', { label: 'mission:notes', oldText: 'Ana', newText: 'Bo' }],
  ['M', 'context_block_read', { label: 'mission:notes' }, { expect: { blocks: [{ value: { $match: 'Ask Bo' } }] } }],
  ['M', 'context_plan_check', { tasks: [{ id: '$task', title: 'Page' }] }],
  ['P', 'context_briefing_read', {}, { expect: { briefing: { text: { $match: 'Stay' } } } }],

  ['A', 'app_overview'],
  ['A', 'mission_detail', { missionId: '$mission' }],
  [
    'A',
    'halvek_execute',
    { commands: [{ type: 'cockpitTab', tab: 'board' }] },
    { expect: { results: [{ ok: true }] } },
  ],

  ['M', 'git_worktree_create', { branch: 'page' }, { save: { worktree: 'path' } }],
  ['A', 'git_worktree_list'],
  ['M', 'git_diff'],
  ['A', 'git_status', { cwd: '$worktree' }],
  ['M', 'git_merge', { from: 'page' }],

  ['M', 'memory_set', { key: 'colour', value: 'teal' }],
  ['A', 'memory_get', { key: 'colour' }, { expect: { value: 'teal' } }],
  ['A', 'memory_search', { query: 'teal' }],
  ['M', 'project_memory_note', { section: 'Stack', content: 'Plain HTML' }],
  ['M', 'project_memory_archive', { section: 'Stack', content: 'Plain HTML' }],
  ['M', 'project_memory_forget', { section: 'Stack', content: 'Plain HTML' }],
  ['A', 'project_memory_read'],

  ['A', 'skill_list', {}, { save: { skill: 'skills.0.skillId' } }],
  ['M', 'skill_view', { skillId: '$skill' }],
  ['M', 'skill_attach', { paneId: '$pilot', skillId: '$skill' }],
  ['M', 'skill_review_set', { missionId: '$mission', summary: 'PDFs are missing' }],
  [
    'M',
    'skill_review_recommend',
    { missionId: '$mission', recommendations: [{ id: 'pdf', name: 'PDF', reason: 'It reads', origin: 'ana/kit' }] },
  ],
  ['M', 'skill_review_install', { missionId: '$mission', recommendationId: 'pdf' }],
  ['P', 'skill_search', { query: 'pdf' }],
  ['P', 'skill_install', { origin: 'ana/kit' }],
  ['M', 'harness_detect', {}, { expect: { maestro: { adapter: 'claude' } } }],
  ['M', 'preview_services_set', { services: [{ label: 'Shop', url: '$site' }] }],
  ['M', 'user_notify', { message: 'Half of it is there' }],
  ['M', 'ask_user', { question: 'Which colour?' }],
  ['M', 'pane_close', { paneId: '$pilot', force: true }],

  ['B', 'journey_playbook_set', { stages: [{ name: 'Visit' }, { name: 'Invite' }] }],
  ['B', 'journey_playbook_extend', { stages: [{ name: 'Pitch' }] }],
  ['B', 'journey_track', { key: 'ana@example.com', label: 'Ana' }],
  ['B', 'journey_lookup', { key: 'ana@example.com' }, { expect: { found: true } }],
  ['B', 'journey_list'],
  ['B', 'journey_record', { key: 'ana@example.com', type: 'observation', text: 'She answered' }],
  ['B', 'journey_update', { key: 'ana@example.com', notes: 'Friendly' }],
  ['B', 'journey_advance', { key: 'ana@example.com', toStage: 'invite' }, refusal('journey/one-step-per-run')],
  ['B', 'contact_opt_outs', { keys: ['ana@example.com'] }, { expect: { optedOut: [] } }],
  ['B', 'bot_skill_list', {}, { expect: { skills: [] } }],
  ['B', 'bot_skill_run', { skillId: 'none', params: {} }, refusal('bots/not-found')],

  ['W', 'web_account_list', {}, { save: { account: 'accounts.0.accountId' } }],
  ['W', 'web_session_check', { accountId: '$account' }],
  ['W', 'web_page_read', { accountId: '$account', url: '$site/login' }],
  [
    'W',
    'web_page_items',
    { accountId: '$account', url: '$site/rooms' },
    { save: { list: 'stateToken', item: 'items.0.index' } },
  ],
  [
    'W',
    'web_answer_cards',
    { accountId: '$account', stateToken: '$list', cards: [{ index: '$item', title: 'A room' }] },
    { expect: { attached: 1 } },
  ],
  // A bot follows only links to https.
  [
    'W',
    'web_item_detail',
    { accountId: '$account', stateToken: '$list', index: '$item' },
    refusal('web/no-such-element'),
  ],
  ['W', 'web_page_elements', { accountId: '$account', url: '$site/login' }, { save: { token: 'stateToken' } }],
  ['W', 'web_page_act', { accountId: '$account', stateToken: '$token', action: 'scroll', deltaY: 10 }],
  ['W', 'web_page_step', { accountId: '$account', goal: 'Get to the help' }],
  [
    'W',
    'web_login_request',
    { site: '$otherSite', label: 'Club', reason: 'To read' },
    { save: { login: 'requestId' } },
  ],
  ['W', 'web_login_wait', { requestId: '$login', timeoutMs: 1 }],
  ['W', 'web_login_confirm', { requestId: '$login' }, refusal('web/confirm-user-only')],

  ['I', 'generate_image', { prompt: 'A logo' }, { save: { image: 'imageId' } }],
  ['W', 'web_page_elements', { accountId: '$account', url: '$site/upload' }, { save: { upload: 'stateToken' } }],
  ['W', 'web_upload_image', { accountId: '$account', stateToken: '$upload', index: 0, imageId: '$image' }],

  ['M', 'evolution_request_analysis', { agentId: 'pilot', reason: 'It fails' }],
  ['M', 'evolution_status', { agentId: 'pilot' }],
  ['M', 'evolution_decide', { candidateId: 'none', action: 'test' }, refusal('evolution/not_found')],

  ['D', 'computer_status'],
  ['D', 'computer_windows'],
  ['D', 'computer_activate', { window: 'notes' }],
  ['D', 'computer_elements', {}, { save: { screen: 'screenToken' } }],
  ['D', 'computer_click', { element: 1, screenToken: '$screen' }],
  ['D', 'computer_screenshot'], // the click has opened another window
  ['D', 'computer_move', { x: 10, y: 10 }],
  ['D', 'computer_type', { text: 'Hello' }],
  ['D', 'computer_key', { keys: 'ctrl+s' }],
  ['D', 'computer_scroll', { dy: 2 }],
  ['D', 'computer_step', { goal: 'Make a new note' }],

  ['B', 'bot_directory_search', { query: 'trains' }, { save: { rail: 'bots.0.botId' } }],
  ['B', 'bot_delegate', { botId: '$rail', objective: 'Find a train' }, { save: { hop: 'taskId' } }],
  ['B', 'bot_task_get', { taskId: '$hop' }],
  ['C', 'bot_task_progress', { taskId: '$hop', line: 'Reading the timetable' }],
  ['C', 'bot_task_ask', { taskId: '$hop', question: 'When?' }],
  ['B', 'bot_await', { taskIds: ['$hop'] }, { expect: { tasks: [{ status: 'input_required' }] } }],
  ['B', 'bot_task_reply', { taskId: '$hop', answer: 'At seven' }],
  ['C', 'bot_task_complete', { taskId: '$hop', summary: 'At 07:10' }],
  ['B', 'bot_task_cancel', { taskId: '$hop' }],
  ['B', 'bot_conversation_read', {}, { expect: { earlier: null } }],
  ['B', 'bot_file_read', { fileId: 'none' }, refusal('bots/attachment-gone')],

  ['M', 'maestro_yield'],
];

/** Each agent makes itself known and stays at work. */
const staysWith = (...servers: string[]): Step[][] => [
  [...servers.map((server): Step => ({ mcp: 'tools/list', server })), { hang: true }],
];

const SCRIPT: Record<string, Step[][]> = {
  maestro: [
    [
      { await: 'known' },
      {
        mcp: 'board_columns_set',
        args: { missionId: '$mission', columns: ['Backlog'] },
        save: { column: 'columns.0.columnId' },
      },
      {
        mcp: 'board_card_create',
        args: { missionId: '$mission', columnId: '$column', type: 'task', title: 'Stay' },
        save: { card: 'cardId' },
      },
      { mcp: 'pane_create', args: { agentId: 'security' }, save: { executor: 'paneId' } },
      { mcp: 'pane_send', args: { paneId: '$executor', prompt: 'Begin.', briefing: { cardId: '$card' } } },
      { hang: true },
    ],
    ...staysWith('evu'), // the assistant
  ],
  pilot: [[{ ask: { kind: 'menu', text: 'What will it be?', choices: ['Tea', 'Coffee'] } }, { say: 'Fine.' }]],
  pane: staysWith('evu-board'),
  'bot:Ada': staysWith('evu-bots', 'evu-web', 'evu-media', 'evu-desktop'),
  'bot:Rail': staysWith('evu-bots'),
};

test.skipIf(lacks('certificates'))('every tool is offered to its callers, in order, and answers', async () => {
  const home = prepareProject();
  const { folder, project } = home;
  const site = await startWebSite();
  const decisions = await startDecisionService({ tls: folder });
  onTestFinished(async () => {
    site.close();
    await decisions.stop();
  });
  installFakeClis(`${folder}/bin`, ['codex'], `${folder}/codex.json`);
  fakeLogin(`${folder}/home`, 'codex', 'in');
  writeFileSync(`${folder}/codex.json`, JSON.stringify({ codex: [[{ image: 'ig_1.png' }, { say: 'DONE' }]] }));
  site.pages['/upload'] = '<input type="file" aria-label="Photo">';
  site.pages['/rooms'] = site.pages['/results']!.replaceAll('src="/', 'src="https://photos.example/'); // others are not shown
  publishRepository(`${folder}/home`, 'github.com/ana/kit.git', {
    'pdf/SKILL.md': '---\nname: PDF\n---\nRead PDFs.',
  });
  const env = {
    ...home.env,
    ...decisions.env,
    EVU_DESKTOP_DRIVER: 'fake',
    EVU_OVIX_BROWSER_AUTOMATE: '1',
    EVU_BRIDGE: '1',
    EVU_BRIDGE_PORT: `${await freePort()}`,
  };
  const app = await startApp({ folder, env });
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') console.log(app.log, home.failures());
    await app.discard();
  });
  const workspaceId = await openWorkspace(app, project);
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify(SCRIPT));
  const { id: mission } = await app.evaluate(`evu.mission.skillReview('${workspaceId}')`);
  home.save('mission', mission);
  home.mark('known');
  const bots = await app.evaluate(`(async () => {
      const delegation = { canDelegate: true, otherPeers: 'always' };
      const { bot } = await evu.bots.create({ name: 'Ada', tools: { desktop: true, canGenerateImages: true }, delegation });
      const rail = await evu.bots.create({ name: 'Rail', capability: { summary: 'Finds trains' } });
      const { account } = await evu.webSessions.createAccount({ label: 'Shop', site: '${site.origin}' });
      await evu.webSessions.updateAccount(account.id, { status: 'active', actionsAllowed: true });
      await evu.webSessions.setGrant(bot.id, account.id, 'always');
      const every = { value: 1, unit: 'days' };
      const { schedule } = await evu.bots.scheduleCreate({ botId: bot.id, name: 'Day', briefing: 'Work', every });
      await evu.bots.scheduleRunNow(schedule.id);
      return { ada: bot.id, rail: rail.bot.id };
    })()`);
  const executor = await app.waitFor(
    `evu.app.snapshot().then(({ panes }) => panes.find(({ agentId }) => agentId === 'security')?.id)`,
  );

  await app.evaluate(`void __halvek.run('Tell me a story')`);

  /** The ends of the command lines by which the app has their relays started. */
  const identities: Record<Caller, string> = {
    M: `--mission ${mission}`,
    P: `--pane ${executor}`,
    A: '--halvek',
    B: `--bot ${bots.ada}`,
    W: `--bot ${bots.ada} --server evu-web`,
    I: `--bot ${bots.ada} --server evu-media`,
    D: `--bot ${bots.ada} --server evu-desktop`,
    C: `--bot ${bots.rail}`,
  };
  const clients = new Map<Caller, Client>();
  const clientOf = async (caller: Caller): Promise<Client> => {
    const known = clients.get(caller);
    if (known) return known;
    const relays = () =>
      startedIn(folder).flatMap(({ command }) => (command.includes('mcp-relay') ? command.trim() : []));
    const command = (await until(`the relay of ${caller}`, () =>
      relays().find((line) => line.endsWith(identities[caller])),
    ))!;
    const [program, ...args] = command.split(' ');
    const client = new Client({ name: 'test', version: '1' });
    await client.connect(new StdioClientTransport({ command: program!, args, stderr: 'inherit' }));
    onTestFinished(() => client.close());
    clients.set(caller, client);
    return client;
  };

  for (const caller of 'MPABWID'.split('') as Caller[]) {
    const { tools } = await (await clientOf(caller)).listTools();
    const expected = TOOLS.filter(([, callers]) => callers.includes(caller)).map(([name]) => name);
    expect([caller, ...tools.map(({ name }) => name)]).toEqual([caller, ...expected]);
  }

  const known: Record<string, unknown> = {
    mission,
    executor,
    picture: `${folder}/codex.json`,
    site: site.origin,
    otherSite: site.otherSite,
  };
  const fill = (value: object) =>
    JSON.parse(
      JSON.stringify(value)
        .replace(/"\$(\w+)"/g, (name, key) => JSON.stringify(known[key]) ?? name)
        .replace(/\$(site)/g, () => site.origin),
    );
  for (const [caller, name, args = {}, { save = {}, expect: expected } = {}] of CALLS) {
    const client = await clientOf(caller);
    const { content } = await client.callTool({ name, arguments: fill(args) }, undefined, {
      timeout: 60_000 * slowness(),
    });
    const text = (content as { text?: string }[]).map((part) => part.text ?? '').join('');
    const answer = text.startsWith('{') ? JSON.parse(text) : { ok: false, text };
    expect.soft(differenceOf(fill({ ok: true, ...expected }), answer, name), text).toBeNull();
    for (const [key, path] of Object.entries(save)) known[key] = valueAt(answer, path);
  }
  expect(TOOLS.map(([name]) => name).filter((name) => !CALLS.some(([, called]) => called === name))).toEqual([]);
  expect(app.log).not.toMatch(/exception|rejection/i);
});
