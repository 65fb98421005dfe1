/** The app without its window: the real services, over a git project and agent CLIs that play a scenario. */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Call } from '@halvek/shared/ipc/channels/index';
import type { Pushes } from '@halvek/shared/ipc/pushes';
import type { MissionCreateInput } from '@halvek/shared/ipc/records';
import type { Settings } from '@halvek/shared/ipc/settings';
import { expect, onTestFinished, vi } from 'vitest';
import { boot } from '../../src/main/shell/boot.ts';
import { pinAppIdentity } from '../../src/main/shell/identity.ts';
import { MainWindow } from '../../src/main/shell/mainWindow.ts';
import { createShutdown, type Stops } from '../../src/main/shell/shutdown.ts';
import { type FakeCli, fakeLogin, installFakeClis } from '../peers/fakeCli/install.ts';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { isRunning } from './isRunning.ts';
import { slowness } from './window.ts';

/** The turns of each role. "$mission" and the like stand for ids that an earlier step has saved. */
export type Scenario = Partial<Record<'maestro' | 'pilot' | 'reviewer' | 'claude' | 'codex', Step[][]>>;

/** A line of what the fake CLIs write down. */
interface LogEntry {
  event: 'start' | 'prompt' | 'interrupt' | 'failure';
  name?: string;
  text?: string;
  args?: string[];
  cwd?: string;
  pid?: number;
  env?: string[];
  message?: string;
  got?: unknown;
}

const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' }).trim();

/** A clean project named "shop" beside an empty home folder, and only these agent CLIs on the PATH. */
export const prepareShop = (clis: readonly Exclude<FakeCli, 'agent'>[] = ['claude']) => {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'evu-m-'))); // short, as the path of a socket has a limit
  const [home, bin, temporary, shop] = ['home', 'bin', 'tmp', 'shop'].map((name) => path.join(root, name)) as [
    string,
    string,
    string,
    string,
  ];
  for (const folder of [home, temporary, shop]) mkdirSync(folder);
  installFakeClis(bin, clis);
  for (const program of ['git', 'node', 'bash']) {
    const found = process.env.PATH!.split(path.delimiter).map((folder) => path.join(folder, program));
    symlinkSync(found.find(existsSync)!, path.join(bin, program));
  }
  for (const cli of clis) fakeLogin(home, cli);

  git(shop, 'init', '-q', '-b', 'main');
  git(shop, 'config', 'user.name', 'Dev');
  git(shop, 'config', 'user.email', 'dev@example.com');
  writeFileSync(path.join(shop, 'README.md'), '# Shop\n');
  git(shop, 'add', '.');
  git(shop, 'commit', '-qm', 'Start');

  const log = path.join(root, 'cli.log');
  const env = { HOME: home, PATH: bin, TMPDIR: temporary, EVU_OVIX: '0', FAKE_CLI_LOG: log };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  });
  return { root, home, temporary, shop, log, git: (...args: string[]) => git(shop, ...args) };
};
type Shop = ReturnType<typeof prepareShop>;

/** Starts the services on what the last start has left in the folder, if there was one. */
export const startServices = async (project: Shop, settings: Partial<Settings> = {}) => {
  const { root, temporary, shop, log } = project;
  vi.spyOn(console, 'info').mockImplementation(() => {}); // each piece of evidence is announced
  const data = path.join(root, 'data');
  const notices: string[] = [];
  const spoken: string[] = [];
  mkdirSync(data, { recursive: true });
  const stops: Stops = {};
  const stop = createShutdown(stops);
  onTestFinished(stop);
  const identity = pinAppIdentity(data);
  const {
    state,
    missionChat: chat,
    listen,
    answer,
  } = await boot({
    identity,
    mainWindow: new MainWindow(),
    stops,
    ownPath: Promise.resolve(process.env.PATH!),
    env: process.env,
    shutdown: stop,
  });
  Object.assign(state.getSettings(), { locale: 'en', ...settings });
  listen('test', (channel, payload) => {
    if (channel === 'user:notify') notices.push((payload as Pushes['user:notify']).message);
    if (channel === 'voice:announce') spoken.push((payload as Pushes['voice:announce']).text);
  });

  /** Does what the user does in the window. */
  const ask: Call = async (channel, ...[input]) => {
    const reply = await answer(null!, channel, input);
    if (!reply.ok) throw new Error(`${reply.code}: ${reply.message}`);
    return reply.data as never;
  };

  const entries = (): LogEntry[] =>
    existsSync(log)
      ? readFileSync(log, 'utf8')
          .split('\n')
          .slice(0, -1) // the last one may be unfinished
          .map((line) => JSON.parse(line) as LogEntry)
      : [];
  /** Waits until there is something, and fails at once when a step of the scenario did. */
  const until = <T>(look: () => T, patience = 60_000) =>
    vi.waitUntil(
      () => {
        const failure = entries().find(({ event }) => event === 'failure');
        if (failure) throw new Error(JSON.stringify(failure, null, 2));
        return look();
      },
      { timeout: patience * slowness(), interval: 50 },
    );

  /** Everything is to be gone: processes, and what they were given. */
  const stopClean = async () => {
    await stop();
    expect(readdirSync(temporary).filter((name) => /^evu-(?:maestro|pane)-|\.sock$/.test(name))).toEqual([]);
    const pids = entries().flatMap(({ pid }) => pid ?? []);
    await expect.poll(() => [...runningIn(root), ...pids.filter(isRunning)], { timeout: 5000 }).toEqual([]);
  };

  const { activeWorkspaceId } = await ask('workspace:open', { path: shop });
  let scenarios = readdirSync(root).length;
  return {
    state,
    chat,
    notices,
    spoken,
    listen,
    ask,
    entries,
    until,
    stopClean,
    mission: (id: string) => state.get().missions.find((mission) => mission.id === id)!,
    pane: (label: string) => state.get().panes.find((pane) => pane.label === label),
    /** What the maestro of a mission has printed. */
    screen: (missionId: string) => {
      const pane = state.get().panes.find((one) => one.missionId === missionId && one.engine === 'maestro');
      return pane ? state.panes.scrollback(pane.id) : '';
    },

    /** A mission that plays the scenario once it is started. */
    createMission: async (scenario: Scenario, input: Partial<MissionCreateInput> = {}): Promise<Mission> => {
      const mission = await ask('mission:create', {
        workspaceId: activeWorkspaceId!,
        mode: 'squad',
        squadId: 'app-factory',
        brief: 'Add a greeting page to the shop',
        ...input,
      });
      const script = path.join(root, `scenario-${++scenarios}.json`);
      const known: Record<string, string> = {
        mission: mission.id,
        root,
        worktrees: `${shop}-worktrees`,
        commit: project.git('rev-parse', 'HEAD'),
      };
      const text = JSON.stringify(scenario).replace(/\$(\w+)/g, (name, key: string) => known[key] ?? name);
      writeFileSync(script, text);
      vi.stubEnv('FAKE_CLI_SCRIPT', script);
      return mission;
    },
  };
};
export type Services = Awaited<ReturnType<typeof startServices>>;

/** The command lines that name something in the folder. */
const runningIn = (folder: string): string[] =>
  (existsSync('/proc') ? readdirSync('/proc') : [])
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap((pid) => {
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
        return command.includes(`${folder}/`) ? [command] : [];
      } catch {
        return []; // ended meanwhile
      }
    });
