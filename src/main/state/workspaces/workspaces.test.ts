import { mkdirSync, mkdtempSync, readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { BrowserAnnotation } from '@halvek/shared/domain/browserAnnotation';
import type { MissionStatus } from '@halvek/shared/domain/mission';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { BrowserPane } from '../../browser/pane.ts';
import { stateHandlers } from '../handlers.ts';
import { maestroState } from '../maestro/fakeMaestro.ts';
import { aMission, aPane, aTask, aWorkspace, testState } from '../testing.ts';
import { normalizeAppUrl } from './appUrl.ts';
import { inspectWorkspace } from './inspect.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'evu-workspaces-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Makes files, or folders where the name ends with a slash. */
const make = (...names: string[]) => {
  for (const name of names) {
    const file = path.join(folder, name);
    mkdirSync(name.endsWith('/') ? file : path.dirname(file), { recursive: true });
    if (!name.endsWith('/')) writeFileSync(file, '');
  }
};

describe('inspecting a folder', () => {
  test('a project names its first three markers and no subprojects', async () => {
    make('.git/', 'mix.exs', 'Makefile', 'go.mod', 'app/package.json');
    expect(await inspectWorkspace(folder)).toEqual({
      path: folder,
      isProject: true,
      isGitRepo: true,
      subprojects: [],
    });
    make('sub/web/package.json', 'sub/web/go.mod', 'sub/web/Makefile', 'sub/web/mix.exs');
    const { subprojects } = await inspectWorkspace(path.join(folder, 'sub'));
    expect(subprojects.map(({ markers }) => markers)).toEqual([['package.json', 'go.mod', 'Makefile']]);
  });

  test('a folder of projects lists them by name, without hidden, generated and plain ones', async () => {
    make('b/go.mod', 'A/.git', 'notes/todo.txt', 'Makefile-old', '.hidden/go.mod', 'dist/go.mod');
    expect(await inspectWorkspace(folder)).toMatchObject({
      isProject: false,
      subprojects: [
        { path: path.join(folder, 'A'), name: 'A', markers: ['git'] },
        { name: 'b', markers: ['go.mod'] },
      ],
    });
    make(...Array.from({ length: 30 }, (_, n) => `p${n}/go.mod`));
    expect((await inspectWorkspace(folder)).subprojects).toHaveLength(24);
    expect(await inspectWorkspace(path.join(folder, 'gone'))).toMatchObject({ isProject: false, subprojects: [] });
  });
});

describe('opening and closing', () => {
  test('no project is made of a folder that is not there; a known one opens without its drive', async () => {
    const { state, snapshot } = testState({ workspaces: [aWorkspace({ path: '/away/shop' })] });
    const open = stateHandlers(state, () => null)['workspace:open'];
    make('notes.txt');
    for (const name of ['shpo', 'notes.txt']) {
      await expect(open({ path: path.join(folder, name) })).rejects.toThrow('Não existe a pasta');
    }
    expect(snapshot.workspaces).toHaveLength(1);
    expect((await open({ path: '/away/shop' })).activeWorkspaceId).toBe(snapshot.workspaces[0]!.id);
  });

  const closing = (status: MissionStatus) => {
    const started = testState({
      workspaces: [
        aWorkspace({ id: 'gone', path: '/gone', closed: true }),
        aWorkspace(),
        aWorkspace({ id: 'w2', path: '/other' }),
      ],
      activeWorkspaceId: 'w1',
      missions: [aMission({ status: 'paused' })],
      tasks: [
        aTask({ id: 'a', status: 'running', assignedPaneId: 'p1', result: 'half' }),
        aTask({ id: 'b', status: 'done', result: 'all' }),
        aTask({ id: 'c', status: 'running', missionId: 'other' }),
      ],
      panes: [aPane({ missionId: 'm1' }), aPane({ id: 'p2', workspaceId: 'w2', index: 2 })],
    });
    started.snapshot.missions[0]!.status = status; // a start would have paused it
    return started;
  };

  test.each(['planning', 'running', 'merging'] as const)('a "%s" mission keeps its workspace open', async (status) => {
    const { state, snapshot, panes, pushed } = closing(status);
    const before = structuredClone(snapshot);
    const { workspaces, activeWorkspaceId, panes: left, tasks } = before;
    expect(await state.workspaces.closeWorkspace('w1')).toEqual({ workspaces, activeWorkspaceId, panes: left, tasks });
    expect(snapshot).toEqual(before);
    expect(panes.closed).toEqual([]);
    expect(pushed('user:notify')).toEqual([
      {
        level: 'warn',
        message: 'A missão "Mission" ainda está em andamento — pause ou aborte antes de fechar o workspace.',
      },
    ]);
  });

  test('closing ends the panes and frees the tasks; opening the folder again brings everything back', async () => {
    const { state, snapshot, panes } = closing('paused');
    const result = await state.workspaces.closeWorkspace('w1');
    expect(result.activeWorkspaceId).toBe('w2');
    expect(panes.closed).toEqual(['p1']);
    expect(result.panes.map(({ id, index }) => [id, index])).toEqual([['p2', 1]]);
    expect(result.tasks).toMatchObject([
      { status: 'pending', result: null, assignedPaneId: null },
      { status: 'done', result: 'all' },
      { status: 'running' },
    ]);
    expect(snapshot.workspaces[1]).toMatchObject({ id: 'w1', closed: true });

    expect(state.workspaces.openWorkspace('/project')).toBe(snapshot);
    expect(snapshot.workspaces).toHaveLength(3);
    expect(snapshot.workspaces[1]).not.toHaveProperty('closed');
    expect(snapshot).toMatchObject({ activeWorkspaceId: 'w1', onboarded: true, missions: [{ id: 'm1' }] });

    await state.workspaces.closeWorkspace('w1');
    await state.workspaces.closeWorkspace('w2');
    expect(snapshot.activeWorkspaceId).toBeNull();
  });

  test('a workspace that is opened again while its panes still end stays open', async () => {
    let time = 10;
    const { state, panes } = testState(closing('paused').snapshot, { now: () => time++ });
    panes.close = async () => void state.workspaces.openWorkspace('/project');
    await state.workspaces.closeWorkspace('w1');
    expect(state.workspaces.findWorkspace('w1')?.closed).toBeUndefined();
  });

  test('a mission that is about to start keeps its workspace open', async () => {
    const { state, maestro } = maestroState({ missions: [aMission()] });
    const start = state.missions.startMission('m1');
    await state.workspaces.closeWorkspace('w1');
    expect(state.workspaces.findWorkspace('w1')?.closed).toBeUndefined();
    await start;
    expect(maestro.runs).toHaveLength(1);
  });

  test('a new folder gets its own record, and a tab switch moves nothing but the active id', () => {
    const { state, snapshot, pushes } = testState();
    const told = vi.fn<() => void>();
    state.attachContextEngine({ hooks: { onWorkspaceOpened: told } } as never);
    state.workspaces.openWorkspace('/a');
    state.workspaces.openWorkspace('/a/');
    state.workspaces.openWorkspace('/');
    const [first] = snapshot.workspaces;
    expect(snapshot.workspaces.map(({ name }) => name)).toEqual(['a', 'a', '/']);
    expect(told).toHaveBeenCalledWith({ workspaceId: first!.id, workspacePath: '/a', at: first!.lastOpenedAt });

    pushes.length = 0;
    expect(state.workspaces.activateWorkspace(first!.id)).toEqual({ activeWorkspaceId: first!.id });
    expect(state.workspaces.activateWorkspace('unknown')).toEqual({ activeWorkspaceId: first!.id });
    expect(pushes).toEqual([{ channel: 'state:patch', payload: { activeWorkspaceId: first!.id } }]);
  });

  test('a tab switch writes the settings record alone', () => {
    vi.useFakeTimers();
    const { state, repo } = testState({ workspaces: [aWorkspace(), aWorkspace({ id: 'w2', path: '/other' })] });
    state.workspaces.activateWorkspace('w2');
    vi.runAllTimers();
    vi.useRealTimers();
    expect(repo.saves).toEqual([new Map([['meta', 'all']])]);
  });
});

describe('the address of the app', () => {
  test.each([
    [' localhost:3000 ', 'http://localhost:3000/'],
    ['HTTPS://Example.com:443/A', 'https://example.com/A'],
    ['ftp://example.com', 'BAD_APP_URL The app URL must be http:// or https://.'],
    ['javascript:alert(1)', 'BAD_APP_URL "javascript:alert(1)" is not a valid URL.'],
    ['http://a b', 'BAD_APP_URL "http://a b" is not a valid URL.'],
  ])('%j is stored as %j', (text, expected) => {
    const stored = () => {
      try {
        return normalizeAppUrl(text);
      } catch (error) {
        return `${(error as { code: string }).code} ${(error as Error).message}`;
      }
    };
    expect(stored()).toBe(expected);
  });

  test('opens in a browser pane: the stored one, else a running preview of the workspace', async () => {
    const { state, snapshot } = testState({
      workspaces: [aWorkspace(), aWorkspace({ id: 'w2', path: '/other' })],
      missions: [aMission(), aMission({ id: 'm2', workspaceId: 'w2' })],
    });
    await expect(state.workspaces.openWorkspaceApp('w1', null)).rejects.toMatchObject({ code: 'NO_BROWSER' });
    const load = vi.fn<BrowserPane['load']>(async (url) => ({ ok: true, url: `${url}home` }));
    state.attachBrowser({ find: () => ({ load }) } as never);
    await expect(state.workspaces.openWorkspaceApp('w1', null)).rejects.toMatchObject({ code: 'NO_APP_URL' });

    const service = { status: 'up', missionId: 'm1', kind: 'api', url: 'http://localhost:1/' };
    state.attachRunningServices({
      list: () => [
        service,
        { ...service, kind: 'web', status: 'down', url: 'http://localhost:2/' },
        { ...service, kind: 'web', missionId: 'm2', url: 'http://localhost:3/' },
        { ...service, kind: 'web', url: 'http://localhost:4/' },
      ],
    });
    const opened = await state.workspaces.openWorkspaceApp('w1', 'm2');
    expect(opened).toEqual({ paneId: snapshot.panes[0]!.id, url: 'http://localhost:4/home' });
    expect(snapshot.panes[0]).toMatchObject({ adapter: 'browser', missionId: null });

    expect(state.workspaces.setWorkspaceAppUrl('w1', 'localhost:5')).toEqual({ appUrl: 'http://localhost:5/' });
    load.mockRejectedValueOnce(new Error('gone'));
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    expect(await state.workspaces.openWorkspaceApp('w1', 'm1')).toMatchObject({ url: 'http://localhost:5/' });
    expect(snapshot.panes[1]).toMatchObject({ missionId: 'm1' });
    expect(state.workspaces.setWorkspaceAppUrl('w1', '  ')).toEqual({ appUrl: null });
    await expect(state.workspaces.openUrlInBrowserPane('w1', 'file:///etc/passwd')).rejects.toMatchObject({
      code: 'BAD_URL',
    });
  });
});

test('connections are replaced by id, and a mission sees its sources in its own order', () => {
  const source = { name: 'Design', mode: 'desktop' as const, personalAccessToken: '', fileUrls: [], notes: '' };
  const { state } = testState({
    workspaces: [aWorkspace()],
    missions: [aMission({ figmaSourceIds: ['b', 'x', 'a'] })],
  });
  const { workspaces } = state;
  workspaces.setWorkspaceFigmaSources('w1', [
    { id: 'a', ...source },
    { id: 'b', ...source },
  ]);
  expect(workspaces.missionFigmaSources('m1').map(({ id }) => id)).toEqual(['b', 'a']);
  expect(() => workspaces.setWorkspaceFigmaSources('w1', [{ id: 'c' } as never])).toThrow('name');
  expect(workspaces.requireWorkspace('w1').figmaSources).toHaveLength(2);

  const connection = { authMode: 'pat' as const, personalAccessToken: 't', organizationId: null, projectRef: null };
  for (const [id, name] of [
    ['s1', 'one'],
    ['s2', 'two'],
    ['s1', 'new'],
  ] as const) {
    workspaces.connectSupabase('w1', { id, name, notes: '', ...connection });
  }
  workspaces.disconnectSupabase('w1', 'unknown');
  expect(workspaces.missionIntegrationConnections('m1')).toMatchObject({
    supabase: [
      { name: 'new', readOnly: true },
      { name: 'two', readOnly: true },
    ],
    vercel: [],
  });
  expect(workspaces.missionIntegrationConnections('unknown')).toEqual({ supabase: [], vercel: [] });
  expect(() => workspaces.disconnectVercel('unknown', 'v')).toThrow('workspace unknown not found');
});

describe('comments on a page', () => {
  const message = expect.stringMatching(/annotated 3 spots.*User note: look.*\/pins\.json$/s);
  const setUp = () => {
    const { state, ...rest } = testState({
      workspaces: [aWorkspace()],
      missions: [aMission({ status: 'running' })],
      panes: [aPane({ adapter: 'browser', engine: 'browser' })],
    });
    const [point, size] = [
      { x: 0, y: 0 },
      { width: 9, height: 9 },
    ];
    const page = { pageUrl: 'http://a.test/', pageTitle: 'A', point, rect: { ...point, ...size }, scroll: point };
    const pin = (id: string, comment: string) =>
      ({ id, comment, ...page, viewport: { ...size, dpr: 1 }, element: null }) as BrowserAnnotation;
    const comments = {
      pins: ['1', '2'].map((id) => pin(id, `  ${'long word '.repeat(6)}`)),
      writeJson: async () => {
        comments.pins = [...comments.pins, pin(String(comments.pins.length + 1), 'late')];
        return '/pins.json';
      },
      clear({ ids }: { ids: string[] }) {
        comments.pins = comments.pins.filter(({ id }) => !ids.includes(id));
      },
    };
    state.attachBrowser({ require: () => ({ comments }) } as never);
    const tellMaestro = vi.spyOn(state.inbox, 'tellMaestro').mockReturnValue(true);
    const send = (target: { kind: 'mission'; missionId: string } | { kind: 'newMission' }) =>
      state.workspaces.sendBrowserAnnotations('p1', { note: 'look', target });
    return { ...rest, state, tellMaestro, send, left: () => comments.pins.map(({ id }) => id) };
  };

  test('reach the maestro; those added meanwhile stay, and a refusal removes none', async () => {
    const { state, snapshot, tellMaestro, send, left } = setUp();
    snapshot.missions[0]!.closeConfirmedAt = 1;
    const touch = vi.fn<(missionId: string, source: string) => void>();
    state.watchdog = { touch } as unknown as typeof state.watchdog;
    const target = { kind: 'mission', missionId: 'm1' } as const;
    await expect(send({ ...target, missionId: 'unknown' })).rejects.toMatchObject({ code: 'NOT_FOUND' });
    await expect(send(target)).rejects.toMatchObject({ code: 'MAESTRO_UNAVAILABLE' });
    vi.spyOn(state.maestros, 'liveMaestro').mockReturnValue({} as never);
    tellMaestro.mockReturnValueOnce(false);
    await expect(send(target)).rejects.toMatchObject({ code: 'MAESTRO_UNAVAILABLE' });
    expect(left()).toEqual(['1', '2', '3']);

    expect(await send(target)).toEqual({ delivered: 'mission', missionId: 'm1', count: 3 });
    expect(tellMaestro).toHaveBeenLastCalledWith('m1', message, 'anotações do navegador');
    expect(left()).toEqual(['4']);
    expect(snapshot.missions[0]!.closeConfirmedAt).toBeNull(); // there is more to do
    expect(touch).toHaveBeenCalledWith('m1', 'user'); // nor does the maestro wait for another answer
  });

  test('become a mission of their own', async () => {
    const { state, snapshot, send, left } = setUp();
    const start = vi.spyOn(state.missions, 'startMission').mockResolvedValue(aMission());
    start.mockImplementationOnce(async (missionId) => {
      state.missions.keepUnheard(missionId, ['Only the header']); // written while it started
      return aMission({ status: 'failed', summary: 'No agent program is signed in.' });
    });
    await expect(send({ kind: 'newMission' })).rejects.toThrow('No agent program is signed in.');
    expect(left()).toEqual(['1', '2', '3']);
    expect(snapshot.missions[0]!.unheard).toEqual(['Only the header']);

    const { missionId } = await send({ kind: 'newMission' });
    expect(start).toHaveBeenCalledWith(missionId);
    expect(snapshot.missions.find(({ id }) => id === missionId)).toMatchObject({
      workspaceId: 'w1',
      name: 'Comentários na página: long word long word long word long word long wo…',
      brief: message,
    });
    expect(left()).toEqual(['4']);
  });
});

test('a skill is copied into the pane, never through a link that leads out of it', async () => {
  make('store/lint/SKILL.md', 'project/', 'elsewhere/');
  writeFileSync(path.join(folder, 'store/lint/SKILL.md'), 'Lint it.');
  symlinkSync('SKILL.md', path.join(folder, 'store/lint/README.md'));
  const cwd = path.join(folder, 'project');
  const { state } = testState({ panes: [aPane({ cwd })] });
  state.attachSkills({ pathOf: (id) => path.join(folder, 'store', id) });

  expect(await state.workspaces.attachSkillToPane('unknown', 'lint')).toBeNull();
  await expect(state.workspaces.attachSkillToPane('p1', 'missing')).rejects.toThrow('ENOENT');
  const copy = await state.workspaces.attachSkillToPane('p1', 'lint');
  expect(copy).toBe(path.join(cwd, '.evu/skills/lint'));
  expect(readFileSync(path.join(copy!, 'SKILL.md'), 'utf8')).toBe('Lint it.');
  await state.workspaces.attachSkillToPane('p1', 'lint');
  expect(readlinkSync(path.join(copy!, 'README.md'))).toBe('SKILL.md');

  for (const link of ['.evu/skills/lint', '.evu/skills']) {
    rmSync(path.join(cwd, link), { recursive: true });
    symlinkSync(path.join(folder, 'elsewhere'), path.join(cwd, link));
    await expect(state.workspaces.attachSkillToPane('p1', 'lint')).rejects.toThrow(/non-directory|outside of/);
  }
  expect(await inspectWorkspace(path.join(folder, 'elsewhere'))).toMatchObject({ isProject: false });
  expect(() => readFileSync(path.join(folder, 'elsewhere/SKILL.md'))).toThrow('ENOENT');
});
