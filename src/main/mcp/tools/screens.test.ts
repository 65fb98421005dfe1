import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { aCard, aColumn, aMission, aPane, aWorkspace, testTools } from '../kit/testing.ts';
import type { ToolServices } from '../kit/services.ts';
import { browserTools } from './browser.ts';
import type { ActivationFacts, PageProbe } from '../../browser/page/contract.ts';
import type { AutomatedPane, BrowserPlan } from '../../browser/pilot/contract.ts';
import { desktopTools } from './desktop.ts';
import { speakPortuguese } from '../../state/testLanguage.ts';

speakPortuguese();

const shotFile = () => {
  const folder = mkdtempSync(join(tmpdir(), 'screens-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'shot.png');
  writeFileSync(path, 'png');
  return { path, options: { folders: { boardAttachments: join(folder, 'kept') } } };
};

const BOARD = {
  workspaces: [aWorkspace()],
  missions: [aMission({ status: 'running' })],
  panes: [
    aPane({ id: 'web', missionId: 'm1', adapter: 'browser', engine: 'browser' }),
    aPane({ id: 'foreign', missionId: 'm2' }),
  ],
  boardColumns: ['Backlog', 'In development', 'Aguardando QA', 'Concluído'].map((title, order) =>
    aColumn({ id: title, title, order }),
  ),
};

test('a screenshot lands on the card in progress that was touched last', async () => {
  const { path, options } = shotFile();
  const boardCards = BOARD.boardColumns.map(({ id }, at) =>
    aCard({ id, columnId: id, updatedAt: at === 1 ? 20 : 10 * at }),
  );
  const screenshot = vi
    .fn<(...args: unknown[]) => Promise<unknown>>()
    .mockResolvedValue({ ok: true, path, via: 'native' });
  const desktop = () => ({ agent: () => ({ screenshot }) }) as never;
  const { call } = testTools(desktopTools, { ...BOARD, boardCards }, { desktop }, options);
  expect(await call('desktop_screenshot')).toEqual({
    ok: true,
    path,
    via: 'native',
    evidenceCards: ['In development'],
  });
  expect(boardCards[1]).toMatchObject({
    attachments: [
      { title: expect.stringMatching(/^Evidência automática: desktop_screenshot \d{4}-.*Z$/), addedBy: 'maestro' },
    ],
    activity: expect.arrayContaining([
      expect.objectContaining({ message: 'evidência automática anexada por desktop_screenshot' }),
    ]),
  });
  expect(await call('desktop_screenshot', {}, {})).toMatchObject({ ok: true, evidenceCards: [] });

  vi.spyOn(console, 'error').mockImplementation(() => {});
  screenshot.mockResolvedValue({ ok: true, path: `${path}.gone` });
  expect(await call('desktop_screenshot')).toMatchObject({ ok: true, evidenceCards: [] });
  screenshot.mockResolvedValue({ ok: false, code: 'DESKTOP_PERMISSION', message: 'No.' });
  expect(await call('desktop_screenshot')).toEqual({ ok: false, code: 'DESKTOP_PERMISSION', message: 'No.' });
});

const aPage = (url: string): PageProbe => ({
  title: 'Shop',
  url,
  text: 'Welcome',
  clickables: [
    { label: 'Prices', x: 3, y: 4, fp: 'f', facts: { href: 'https://shop.test/prices' } as ActivationFacts },
  ],
});
const READ = { ok: true, title: 'Shop', text: 'Welcome', clickables: [{ label: 'Prices', x: 3, y: 4 }] };

/** `landing` is where the link leads that the plan clicks. */
const browsing = (
  plan: Partial<BrowserPlan> = {},
  landing: object = { ok: true, url: 'https://shop.test/prices' },
  more: ToolServices = {},
) => {
  const pages = ['https://shop.test/', 'https://shop.test/prices'];
  const page = {
    run: async () => aPage(pages.shift() ?? 'https://shop.test/end'),
    withoutFileDialog: (step: () => Promise<void>) => step().then(() => false),
    untilKeyboardRests: async () => true,
  };
  const pane = {
    id: 'web',
    load: vi
      .fn<(...args: unknown[]) => Promise<unknown>>()
      .mockResolvedValue({ ok: false, message: 'ERR_NAME_NOT_RESOLVED' }),
    input: {
      click: vi.fn<(...args: unknown[]) => Promise<unknown>>().mockResolvedValue(false),
      scroll: async () => true,
    },
    hasPage: true,
    takeObstacles: () => ({ declined: [], gaveFile: false }),
    page: () => page,
    actions: [],
    recordAction: () => {},
    untilPersonRests: async () => true,
    answers: async () => true,
    patienceMs: 1000,
    asAgent: (step: () => unknown) => step(),
    activateVerified: vi.fn<(...args: unknown[]) => Promise<unknown>>().mockResolvedValue(landing),
  };
  const telemetry = { choiceConfidence: 0.9, reachable: 0.8, relevance: 1, relevanceLevel: 1 };
  const pilot = {
    plan: async () => ({ kind: 'fallback', reason: 'no_decision', telemetry, decision: null, ...plan }),
    refusal: (element: number, reason: string) => ({ refused: { element, net: 'recheck', reason }, note: 'Refused.' }),
    settleMs: () => 0,
  };
  const services = {
    browserPanes: () => ({ find: () => pane }),
    browserPilot: () => async () => pilot,
    ...more,
  } as unknown as ToolServices;
  return { pane, pilot, services, ...testTools(browserTools, BOARD, services) };
};

test('a browser opens even when its page does not, but not without memory', async () => {
  const { call, pane, snapshot } = browsing();
  const { paneId, ...opened } = await call('browser_open', { url: 'nowhere.test' });
  expect(opened).toMatchObject({ ok: true, message: 'ERR_NAME_NOT_RESOLVED' });
  expect(pane.load).toHaveBeenCalledWith('nowhere.test');
  expect(snapshot.panes.at(-1)).toMatchObject({ id: paneId, missionId: 'm1', engine: 'browser', adapter: 'browser' });
  expect(await call('browser_navigate', { paneId, url: 'x' })).toMatchObject({
    code: 'NAV_FAILED',
    message: 'ERR_NAME_NOT_RESOLVED',
  });
  expect(await call('browser_click', { paneId, x: 1, y: 1 })).toMatchObject({ code: 'NO_BROWSER' });
  expect(await call('browser_click', { paneId: 'foreign', x: 1, y: 1 })).toMatchObject({ code: 'FOREIGN_PANE' });

  const full = {
    admit: false,
    reason: 'Full.',
    suggestion: 'Wait.',
    estimateBytes: 2,
    headroomBytes: 1,
    pressure: 'tight',
  };
  const crowded = browsing({}, {}, { memoryGovernor: () => ({ admit: async () => full }) as never });
  expect(await crowded.call('browser_open')).toMatchObject({ code: 'INSUFFICIENT_MEMORY', suggestion: 'Wait.' });
  expect(await testTools(browserTools, BOARD).call('browser_read', { paneId: 'web' })).toMatchObject({
    code: 'READ_FAILED',
  });
});

test('while the person types beside a page, an agent may scroll there, but neither click nor press a key', async () => {
  const { call, pane } = browsing();
  pane.page().untilKeyboardRests = async () => false;
  expect(await call('browser_scroll', { paneId: 'web', deltaY: 9 })).toMatchObject({ ok: true });
  expect(await call('browser_click', { paneId: 'web', x: 1, y: 1 })).toMatchObject({ code: 'USER_TYPES' });
  expect(await call('browser_press', { paneId: 'web', key: 'Enter' })).toMatchObject({ code: 'USER_TYPES' });
});

test('a browser is left alone when the mission was paused while the call waited', async () => {
  const { call, pane, pilot, snapshot } = browsing({ kind: 'click', index: 0 });
  pane.untilPersonRests = async () => {
    snapshot.missions[0]!.status = 'paused';
    return true;
  };
  for (const [tool, args] of Object.entries({
    click: { x: 1, y: 1 },
    navigate: { url: 'x' },
    step: { goal: 'Prices' },
  })) {
    snapshot.missions[0]!.status = 'running';
    expect(await call(`browser_${tool}`, { paneId: 'web', ...args })).toMatchObject({ code: 'MISSION_PAUSED' });
  }
  pane.untilPersonRests = async () => true;
  const { plan } = pilot;
  pilot.plan = async () => {
    snapshot.missions[0]!.status = 'paused';
    return plan();
  };
  snapshot.missions[0]!.status = 'running';
  expect(await call('browser_step', { paneId: 'web', goal: 'Prices' })).toMatchObject({ code: 'MISSION_PAUSED' });
  for (const act of [pane.input.click, pane.load, pane.activateVerified]) expect(act).not.toHaveBeenCalled();
});

test.each([
  ['no decision', {}, undefined, { ...READ, url: 'https://shop.test/' }],
  [
    'a link that is followed',
    { kind: 'click', index: 0 },
    undefined,
    {
      ...READ,
      url: 'https://shop.test/prices',
      acted: true,
      action: 'navigate',
      element: { index: 0, label: 'Prices', url: 'https://shop.test/prices' },
      ovix: {
        model: null,
        confidence: 0.9,
        guard: 0.8,
        relevance: 1,
        relevanceLevel: 1,
        upstreamMs: null,
        elapsedMs: null,
      },
    },
  ],
  [
    'a link that changed meanwhile',
    { kind: 'click', index: 0 },
    { ok: false, reason: 'changed', moved: false },
    {
      ...READ,
      url: 'https://shop.test/',
      note: 'Refused.',
      refused: { element: 0, net: 'recheck', reason: 'changed' },
    },
  ],
  [
    'a redirect that was stopped on its way',
    { kind: 'click', index: 0 },
    { ok: false, reason: 'redirect_refused', moved: true },
    { ...READ, url: 'https://shop.test/prices', note: 'Refused.' },
  ],
] as const)('a step with %s', async (_case, plan, landing, expected) => {
  const { call } = browsing(plan, landing);
  expect(await call('browser_step', { paneId: 'web', goal: 'Find the prices' })).toEqual(expected);
});

test('an automated run reports, unless nothing could be decided on its first page', async () => {
  vi.stubEnv('EVU_OVIX_BROWSER_AUTOMATE', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const report = { runId: 'r', steps: [], budget: {}, ovix: {} };
  let isOver = false;
  const requireTime = () => {
    if (isOver) throw new Error('over');
  };
  const automate = async (_run: unknown, pane: AutomatedPane) => {
    const step = await pane.step('Find the prices', requireTime).catch(() => {});
    if (!step) return { ...report, outcome: 'aborted' };
    return { ...report, outcome: 'reached', finalProbe: step.probe, refused: step.refused };
  };
  const run = (plan: Partial<BrowserPlan>, personRests = true) => {
    const { call, pilot, pane } = browsing(plan);
    Object.assign(pilot, { automate });
    Object.assign(pane, { untilPersonRests: async () => personRests });
    return call('browser_automate', { paneId: 'web', mission: 'Prices' });
  };
  const url = 'https://shop.test/end'; // the third page: the start, before the link, after it
  expect(await run({ kind: 'click', index: 0 })).toEqual({
    ...READ,
    ...report,
    url,
    outcome: 'reached',
    automated: true,
    mission: 'Prices',
  });
  const undecided = { ...READ, url: 'https://shop.test/prices', outcome: 'reached', note: 'Blocked.' };
  expect(await run({ note: 'Blocked.' })).toEqual(undecided);
  const kept = { outcome: 'aborted', note: expect.stringContaining('The user is typing') };
  expect(await run({ kind: 'click', index: 0 }, false)).toMatchObject(kept);
  isOver = true; // while the person typed
  expect(await run({ kind: 'click', index: 0 })).toMatchObject({ outcome: 'aborted', url: 'https://shop.test/' });
});
