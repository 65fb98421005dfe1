/**
 * The mission that `mission.test.ts` watches: a maestro with seven agents and a shell. The steps of `fakeCli/scenario.ts`,
 * by role. The agents go on when the test says so ("await"), for it looks at the window meanwhile.
 */
import type { Step } from '../peers/fakeCli/scenario.ts';

const BOLD = '\x1b[1m';
const DIM = '\x1b[2m';
const RED = '\x1b[31m';
const GREEN = '\x1b[32m';
const OFF = '\x1b[0m';

const lines = (...text: string[]): Step => ({ print: `${text.join('\n')}\n` });

const card = (title: string, save: string, description = ''): Step => ({
  mcp: 'board_card_create',
  args: { missionId: '$mission', columnId: '$backlog', type: 'task', title, description, parentId: '$story' },
  save: { [save]: 'cardId' },
});

const agent = (save: string, prompt: string, pane: object, cardId: string): Step[] => [
  { mcp: 'pane_create', args: { ...pane, cardId }, save: { [save]: 'paneId' }, expect: { needsAnswer: false } },
  { mcp: 'board_card_update', args: { cardId, assigneePaneId: `$${save}` } },
  { mcp: 'pane_send', args: { paneId: `$${save}`, prompt }, expect: { sent: true } },
];

export const BRIEF = 'Greet returning customers by name on the start page. It must work without JavaScript.';
export const QUESTION = 'First name or full name?';

export const roadMission: Record<string, Step[][]> = {
  maestro: [
    [
      { say: 'Five tasks for seven agents. Everything is tested before it is merged.' },
      { mcp: 'git_worktree_create', args: { branch: 'mission/greeting' }, save: { worktree: 'path' } },
      {
        mcp: 'mission_plan_set',
        args: {
          missionId: '$mission',
          tasks: [
            { title: 'Greeting on the start page' },
            { title: 'Remember the name of a customer' },
            { title: 'Greeting in Portuguese' },
            { title: 'Describe it for the support team' },
            { title: 'Test: first visit, second visit, other device' },
          ],
        },
        save: {
          build: 'tasks.0.taskId',
          store: 'tasks.1.taskId',
          words: 'tasks.2.taskId',
          text: 'tasks.3.taskId',
          test: 'tasks.4.taskId',
        },
      },
      { mcp: 'mission_rename', args: { missionId: '$mission', name: 'Greet returning customers' } },
      {
        mcp: 'board_columns_set',
        args: {
          missionId: '$mission',
          columns: ['Backlog', 'In development', 'Waiting for QA', 'In test', 'Bug', 'Done'],
        },
        save: {
          backlog: 'columns.0.columnId',
          dev: 'columns.1.columnId',
          waiting: 'columns.2.columnId',
          testing: 'columns.3.columnId',
          done: 'columns.5.columnId',
        },
      },
      {
        mcp: 'board_card_create',
        args: { missionId: '$mission', columnId: '$backlog', type: 'story', title: 'Greet returning customers' },
        save: { story: 'cardId' },
      },
      card(
        'Greeting on the start page',
        'page',
        'The name stands in the heading. Without a name, the page stays as it is.',
      ),
      card('Remember the name of a customer', 'cookie'),
      card('Greeting in Portuguese', 'portuguese'),
      card('Describe it for the support team', 'guide'),
      ...agent('P', 'Build the greeting on the start page.', { agentId: 'pilot' }, '$page'),
      ...agent('C', 'Remember the name in a cookie.', { adapter: 'codex' }, '$cookie'),
      ...agent('G', 'Write the greeting in Portuguese.', { adapter: 'gemini' }, '$portuguese'),
      ...agent('S', 'Describe the greeting for support.', { adapter: 'claude', model: 'sonnet' }, '$guide'),
      { mcp: 'pane_create', args: { agentId: 'reviewer' }, save: { R: 'paneId' } },
      { mcp: 'mission_task_update', args: { taskId: '$build', status: 'running', paneId: '$P' } },
      { mcp: 'mission_task_update', args: { taskId: '$store', status: 'running', paneId: '$C' } },
      { mcp: 'mission_task_update', args: { taskId: '$words', status: 'running', paneId: '$G' } },
      { mcp: 'pane_create', args: { adapter: 'grok' }, save: { K: 'paneId' } },
      { mcp: 'pane_create', args: { adapter: 'cursor' }, save: { U: 'paneId' } },
      { mcp: 'pane_create', args: { adapter: 'shell' }, save: { H: 'paneId' } },
      { usage: [48_000, 2_100, 31_000, 12_000] },
      { mark: 'delegated' },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$P'], settleMs: 0 },
        within: 180_000,
        expect: { reports: [{ status: 'done' }] },
      },
      { mcp: 'ask_user', args: { question: QUESTION, choices: ['First name', 'Full name'] } },
      { say: QUESTION },
    ],
    [
      { say: 'The first name, then. The reviewer tests it now.' },
      { mcp: 'pane_send', args: { paneId: '$R', prompt: 'Test the greeting on the start page.' } },
      {
        mcp: 'pane_wait_any',
        args: { paneIds: ['$R'], settleMs: 0 },
        within: 180_000,
        expect: { reports: [{ summary: 'PASS' }] },
      },
      { await: 'migrated' },
      { mcp: 'git_merge', args: { from: 'mission/greeting' } },
      ...['$page', '$cookie', '$portuguese', '$guide', '$story'].map((cardId) => ({
        mcp: 'board_card_move',
        args: { cardId, columnId: '$done' },
      })),
      ...['$build', '$store', '$words', '$text', '$test'].map((taskId) => ({
        mcp: 'mission_task_update',
        args: { taskId, status: 'done' },
      })),
      ...['$P', '$C', '$G', '$S', '$R', '$K', '$U', '$H'].map((paneId) => ({
        mcp: 'pane_close',
        args: { paneId, force: true },
      })),
      {
        mcp: 'ask_user',
        args: { question: 'Close the mission?', choices: ['Encerrar', 'Continuar'], closeMission: true },
      },
      { say: 'All is tested and merged.' },
    ],
    [
      {
        mcp: 'mission_finish',
        args: { missionId: '$mission', summary: 'The start page greets returning customers by their first name.' },
      },
    ],
  ],
  pilot: [
    [
      { await: 'begin' },
      { mcp: 'board_card_move', args: { cardId: '$page', columnId: '$dev' } },
      { tool: 'Read', detail: 'index.html' },
      { say: 'The heading is drawn by the server, so the name can stand in it at once.' },
      { tool: 'Update', detail: 'index.html' },
      lines(`  ${RED}12 - <h1>Welcome</h1>${OFF}`, `  ${GREEN}12 + <h1>Welcome back, {{ name }}</h1>${OFF}`),
      { tool: 'Bash', detail: 'npm test -- greeting' },
      lines(`  ${GREEN}✓${OFF} 9 passed ${DIM}1.2 s${OFF}`),
      { usage: [96_000, 4_800, 71_000, 9_000] },
      { await: 'built' },
      { write: 'greeting.html', text: '<h1>Welcome back</h1>\n' },
      { run: 'git add greeting.html && git commit -qm "Greet returning customers"' },
      {
        mcp: 'board_card_update',
        args: {
          cardId: '$page',
          docs: 'The heading greets **by name**.\n\n- without a cookie: "Welcome"\n- works without JavaScript',
          note: 'Page written, 9 tests pass',
        },
      },
      { mcp: 'board_card_move', args: { cardId: '$page', columnId: '$waiting' } },
      { mcp: 'agent_report', args: { status: 'done', summary: 'The start page greets by name', cardId: '$page' } },
    ],
  ],
  codex: [
    [
      { mcp: 'board_card_move', args: { cardId: '$cookie', columnId: '$dev' } },
      { say: 'The old cookies have no name in them. I can add it for the customers that we know.' },
      { usage: [41_000, 1_900] },
      {
        ask: {
          kind: 'menu',
          text: `${BOLD}Run this command?${OFF}\n  npm run customers:migrate`,
          choices: ['Yes, once', 'Yes, and do not ask again', 'No, tell Codex what to do instead'],
        },
      },
      { say: 'Migrated 214 customers.' },
      { mark: 'migrated' },
    ],
  ],
  gemini: [[{ say: 'Bem-vindo de volta, {{ name }}!' }, { tool: 'WriteFile', detail: 'texts/pt.json' }]],
  claude: [
    [{ say: 'Wrote docs/greeting.md: what customers see, and how they turn it off.' }, { usage: [22_000, 1_400] }],
  ],
  reviewer: [
    [
      { mcp: 'board_card_move', args: { cardId: '$page', columnId: '$testing' } },
      { mcp: 'board_card_attach', args: { cardId: '$page', path: '$picture', title: 'Second visit' } },
      { say: 'First visit, second visit, other device: all as described.' },
      { await: 'tested' },
      { mcp: 'board_card_update', args: { cardId: '$page', note: 'PASS: first visit, second visit, other device' } },
      { mcp: 'agent_report', args: { status: 'done', summary: 'PASS', cardId: '$page' } },
    ],
  ],
};
