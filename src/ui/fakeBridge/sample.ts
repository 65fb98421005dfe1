/** An afternoon's work, to look at screens with. The schemas fill what a record leaves out. */
import type { AdapterId, Effort } from '@halvek/shared/domain/adapter';
import { emptyMetrics, type Pane, type PaneStatus } from '@halvek/shared/domain/pane';
import type { MissionStatus } from '@halvek/shared/domain/mission';
import type { ProviderSubscriptionUsage, SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { AppSnapshot, Catalog } from '@halvek/shared/ipc/snapshot';

const now = Date.now();
const minutes = (count: number) => count * 60_000;
const hours = (count: number) => minutes(count * 60);

const workspace = (id: string, rest = {}) => ({
  id,
  path: `/home/ana/code/${id}`,
  name: id,
  createdAt: now - hours(400),
  lastOpenedAt: now,
  skillReviewOfferedAt: now - hours(300),
  ...rest,
});

const mission = (id: string, name: string, status: MissionStatus, rest = {}) => ({
  id,
  workspaceId: 'tidepool-web',
  name,
  mode: 'squad',
  squadId: 'web-feature',
  maestro: 'claude-code',
  brief: name,
  worktree: null,
  status,
  archived: false,
  usd: 0,
  inputTokens: 0,
  outputTokens: 0,
  maxUsd: 10,
  startedAt: now - hours(2),
  finishedAt: ['done', 'failed', 'aborted'].includes(status) ? now : null,
  summary: null,
  ...rest,
});

interface PaneFields extends Partial<Pane> {
  badge: string | null;
  tokens?: [input: number, output: number, usd: number, turns: number, context: number];
}
let paneCount = 0;
const pane = (label: string, adapter: AdapterId, status: PaneStatus, { badge, tokens, ...rest }: PaneFields) => {
  const [inputTokens, outputTokens, usd, turns, contextTokens] = tokens ?? [0, 0, 0, 0, 0];
  return {
    id: `pane-${label}`,
    workspaceId: 'tidepool-web',
    missionId: 'passkeys',
    label,
    index: ++paneCount,
    adapter,
    engine: 'real',
    agentId: null,
    agentLabel: badge,
    model: 'opus',
    effort: 'medium' as Effort,
    cwd: '/home/ana/code/tidepool-web',
    worktree: null,
    status,
    metrics: {
      ...emptyMetrics(),
      inputTokens,
      outputTokens,
      usd,
      turns,
      requests: turns * 4,
      contextTokens,
      contextPeak: contextTokens,
    },
    bypassPermissions: true,
    createdAt: now - hours(1),
    closedAt: null,
    ...rest,
  };
};

const column = (id: string, title: string, role: string, order: number) => ({
  id,
  missionId: 'passkeys',
  title,
  role,
  order,
});

let cardCount = 0;
const card = (columnId: string, title: string, rest = {}) => ({
  id: `card-${++cardCount}`,
  missionId: 'passkeys',
  columnId,
  parentId: null,
  type: 'task',
  title,
  assigneePaneId: null,
  order: cardCount,
  createdAt: now - hours(2),
  updatedAt: now - minutes(cardCount),
  activity: [{ at: now - hours(2), actor: 'maestro', message: 'created' }],
  ...rest,
});

const task = (title: string, status: string, pane: string | null, order: number) => ({
  id: `task-${order}`,
  missionId: 'passkeys',
  title,
  assignedPaneId: pane && `pane-${pane}`,
  status,
  result: null,
  order,
});

const agents = [
  ['architect', 'Architect', 'MAESTRO', 'claude', 'sonnet', 'var(--brand-accent)'],
  ['backend', 'Backend developer', 'BACKEND', 'claude', 'opus', 'var(--color-agent-claude)'],
  ['refactor', 'Refactorer', 'REFACTOR', 'codex', 'gpt-6-sol', 'var(--color-agent-codex)'],
  ['docs', 'Writer', 'DOCS', 'gemini', 'flash', 'var(--color-agent-gemini)'],
  ['qa', 'Tester', 'QA', 'claude', 'sonnet', '#d3d8dc'],
] as const;

export const sampleCatalog: Catalog = Catalog.parse({
  agents: agents.map(([id, name, shortLabel, adapter, model, accent]) => ({
    id,
    name,
    shortLabel,
    adapter,
    model,
    accent,
    effort: 'medium',
    systemPrompt: '',
    skills: [],
    description: `${name} of the team`,
  })),
  squads: [
    ['web-feature', 'Web feature', 'A feature, built, tested and merged', 'free'],
    ['bug-hunt', 'Bug hunt', 'A bug found, fixed and covered by a test', 'free'],
    ['release', 'Release captain', 'A release with notes, checked on every platform', 'pro'],
  ].map(([id, name, outcome, tier]) => ({
    id,
    name,
    outcome,
    tier,
    description: `${outcome}.`,
    maestroAgentId: 'architect',
    agentIds: ['architect', 'backend', 'refactor', 'docs', 'qa'],
    recipeIds: ['build', 'test'],
    briefTemplate: 'Build {product} with {stack}',
    expectedPanes: 5,
    gates: 2,
  })),
  recipes: [
    { id: 'build', taskType: 'implementation', agentId: 'backend', notes: '' },
    { id: 'test', taskType: 'tests', agentId: 'qa', notes: '' },
  ],
  skills: [
    { id: 'commits', name: 'Small commits', description: 'Commits that can be read one by one', source: 'builtin' },
    { id: 'contrast', name: 'Contrast', description: 'Text that everybody can read', source: 'marketplace' },
  ],
});

export const sampleSnapshot: AppSnapshot = AppSnapshot.parse({
  workspaces: [
    workspace('tidepool-web', { appUrl: 'http://localhost:5173' }),
    workspace('ledger-api'),
    workspace('field-notes'),
  ],
  activeWorkspaceId: 'tidepool-web',
  missions: [
    mission('passkeys', 'Passkey sign-in', 'running', {
      brief:
        'Let people sign in with a passkey on web and mobile. Keep e-mail as the way back in. No new dependencies on the client.',
      usd: 3.81,
      inputTokens: 685_000,
      outputTokens: 37_000,
      missionUsage: [
        { adapter: 'claude', kind: 'session', consumedPct: 11.4, lastUtilization: 46, resets: 0, updatedAt: now },
        { adapter: 'claude', kind: 'weekly', consumedPct: 2.1, lastUtilization: 38, resets: 0, updatedAt: now },
      ],
    }),
    mission('receipts', 'Receipts by e-mail', 'paused', { usd: 1.2 }),
    mission('search', 'Slow product search', 'planning'),
    mission('runner', 'Upgrade the test runner', 'done', { usd: 0.84, summary: 'All suites run on the new version.' }),
    mission('taxes', 'Tax rules for 2026', 'draft', { maxUsd: null }),
    mission('invoices', 'Invoices for partners', 'running', { workspaceId: 'ledger-api' }),
    mission('old', 'Dark theme', 'done', { archived: true }),
  ],
  panes: [
    pane('maestro-1', 'claude', 'tool_use', {
      badge: 'MAESTRO',
      engine: 'maestro',
      agentId: 'architect',
      model: 'sonnet',
      tokens: [184_000, 9_200, 1.12, 14, 61_000],
    }),
    pane('pilot-2', 'claude', 'thinking', {
      badge: 'BACKEND',
      agentId: 'backend',
      effort: 'high',
      tokens: [412_000, 21_000, 2.31, 9, 96_000],
    }),
    pane('refactor-3', 'codex', 'waiting_for_input', {
      badge: 'REFACTOR',
      agentId: 'refactor',
      model: 'gpt-6-sol',
      tokens: [58_000, 4_100, 0.34, 3, 22_000],
    }),
    pane('scribe-4', 'gemini', 'idle', {
      badge: 'DOCS',
      agentId: 'docs',
      model: 'flash',
      tokens: [31_000, 2_600, 0.04, 2, 14_000],
    }),
    pane('browser-5', 'browser', 'idle', { badge: null, engine: 'browser', model: 'browser' }),
    pane('shell-6', 'shell', 'error', { badge: null, model: 'bash', cwd: '/home/ana/code/tidepool-web/worker' }),
    pane('free-7', 'claude', 'idle', { badge: null, missionId: null }),
    pane('ledger-8', 'claude', 'thinking', { badge: null, workspaceId: 'ledger-api', missionId: 'invoices' }),
  ],
  tasks: [
    task('Passkeys table and migration', 'done', 'pilot-2', 0),
    task('Endpoints for passkeys', 'running', 'pilot-2', 1),
    task('Replace the session lookup', 'blocked', 'refactor-3', 2),
    task('Sign-in guide', 'running', 'scribe-4', 3),
    task('Recovery when a device is lost', 'pending', null, 4),
    task('QA: register, sign in, recover', 'pending', null, 5),
  ],
  boardColumns: [
    column('backlog', 'Backlog', 'backlog', 0),
    column('dev', 'Development', 'dev', 1),
    column('qa', 'QA', 'qa_test', 2),
    column('bug', 'Bugs', 'bug', 3),
    column('done', 'Done', 'done', 4),
  ],
  boardCards: [
    card('dev', 'Sign in with a passkey', { type: 'story', assigneePaneId: 'pane-maestro-1' }),
    card('backlog', 'Recovery when a device is lost', { parentId: 'card-1' }),
    card('backlog', 'Rename a passkey', { parentId: 'card-1' }),
    card('dev', 'Endpoints for passkeys', {
      parentId: 'card-1',
      assigneePaneId: 'pane-pilot-2',
      description:
        'Two routes, `register` and `verify`.\n\n- [x] options\n- [ ] attestation\n\n| Route | Method |\n| --- | --- |\n| /passkeys | POST |',
      docs: '## What changed\n\nThe lookup now reads `sessions.device_id`.',
      attachments: [
        ['Sign-in, wide', 'image/png'],
        ['missing', 'image/png'],
        ['Test report', 'application/octet-stream'],
      ].map(([title, mimeType], index) => ({
        id: `evidence-${index}`,
        title,
        path: `/evidence/${index}`,
        mimeType,
        addedBy: 'pilot-2',
        at: now - minutes(20 - index),
      })),
    }),
    card('dev', 'Replace the session lookup', {
      parentId: 'card-1',
      assigneePaneId: 'pane-refactor-3',
      questions: [
        {
          id: 'question-1',
          text: 'May I run the migration on your local database?',
          askedBy: 'refactor-3',
          status: 'open',
          createdAt: now - minutes(4),
          answer: null,
        },
      ],
    }),
    card('qa', 'Passkeys table and migration', { parentId: 'card-1', assigneePaneId: 'pane-scribe-4' }),
    card('bug', 'The second device overwrites the first', { type: 'subtask', parentId: 'card-6' }),
    card('done', 'Choose the client library'),
  ],
  memory: [],
  settings: {
    locale: 'en',
    maestro: 'auto',
    maestroModel: null,
    defaultAdapter: 'claude',
    defaultEffort: 'medium',
    defaultEngine: 'real',
    voiceEnabled: true,
    voiceProvider: 'none',
    translateToEnglish: false,
    groqApiKey: '',
    openaiApiKey: '',
    maestroVoiceEnabled: false,
    maestroVoiceName: 'onyx',
    audioOutputDeviceId: '',
    geminiApiKey: '',
    gridLayout: '2x2',
    telemetryConsent: 'denied',
    depsSetupDone: true,
    contextEngine: { enabled: true },
    onboardingTour: { introSeen: true, status: 'completed', missionsIntroSeen: true, checklistDismissed: true },
  },
  onboarded: true,
});

const quota = (kind: SubscriptionWindow['kind'], utilization: number, resetsIn: number): SubscriptionWindow => ({
  kind,
  utilization,
  resetsAt: now + resetsIn,
  windowMinutes: kind === 'session' ? 300 : 7 * 24 * 60,
  label: null,
});
const usage = (adapter: AdapterId, plan: string, windows: SubscriptionWindow[]): ProviderSubscriptionUsage => ({
  adapter,
  account: 'ana@example.com',
  plan,
  windows,
  source: 'mock',
  fetchedAt: now - minutes(2),
  reason: null,
  status: 'ok',
  lastAttemptAt: now - minutes(2),
  credits: null,
});
export const sampleUsage: ProviderSubscriptionUsage[] = [
  usage('claude', 'max', [quota('session', 46, hours(2)), quota('weekly', 38, hours(70))]),
  usage('codex', 'plus', [quota('session', 83, hours(1)), quota('weekly', 74, hours(30))]),
  usage('gemini', 'pro', [quota('session', 12, hours(4))]),
];

/** What the programs in the panes have printed. */
export const sampleOutput: Readonly<Record<string, string>> = {
  'pane-maestro-1':
    '14:02 Plan: 6 tasks, 3 agents, QA before merge\r\n14:06 \x1b[32m✓\x1b[0m passkeys table and migration \x1b[90mpilot-2\x1b[0m\r\n14:11 \x1b[36m▸\x1b[0m open_pane \x1b[90mcodex · gpt-6-sol · medium\x1b[0m\r\n',
  'pane-pilot-2':
    '⏺ Update \x1b[1msrc/auth/webauthn.ts\x1b[0m \x1b[90m+14 −3\x1b[0m\r\n  ⎿ \x1b[41m42 - userVerification: "discouraged",\x1b[0m\r\n  ⎿ \x1b[42m42 + userVerification: "preferred",\x1b[0m\r\n⏺ Run \x1b[1mnpm test -- auth\x1b[0m\r\n  \x1b[32m✓ 31 passed\x1b[0m \x1b[90m2.4s\x1b[0m\r\n\r\n\x1b[34m⠋ Checking the recovery path\x1b[0m \x1b[90m38s\x1b[0m',
  'pane-refactor-3':
    "\x1b[33mRun this command?\x1b[0m\r\n  npm run db:migrate -- --to 0042\r\n\r\n\x1b[33m❯ 1. Yes, once\x1b[0m\r\n  2. Yes, and don't ask again for db:migrate\r\n  3. No, tell it what to do instead \x1b[90mesc\x1b[0m",
  'pane-scribe-4': 'Wrote \x1b[1mdocs/sign-in.md\x1b[0m \x1b[90m86 lines\x1b[0m\r\n\x1b[90mdone in 41s\x1b[0m\r\n',
  'pane-shell-6':
    '\x1b[32m~/code/tidepool-web/worker\x1b[0m \x1b[90mmain\x1b[0m\r\n$ npm run dev\r\n\x1b[31mError: connect ECONNREFUSED 127.0.0.1:6379\x1b[0m\r\n',
};
