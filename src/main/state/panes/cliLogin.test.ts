import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { aPane } from '../testing.ts';
import type { PaneRequest } from './index.ts';
import { openCliLogin } from './cliLogin.ts';

const makeFolder = () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'evu-login-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
};

const login = async (adapter: 'claude' | 'codex', folder = makeFolder()) => {
  const ready = Promise.withResolvers<void>();
  const written: [string, number][] = [];
  let printed = '';
  const panes = {
    createPane: async ({ cwd }: PaneRequest) => {
      expect(readdirSync(cwd!)).toEqual([]); // in a project, the program would run what the project brings
      return aPane({ id: 'shell' });
    },
    whenPaneReady: () => ready.promise,
    writeToPane(_paneId: string, data: string) {
      written.push([data, Date.now()]);
      printed += data;
    },
    scrollbackWithEnd: () => ({ data: printed, end: printed.length }),
  };
  expect(await openCliLogin(panes, folder, { adapter, workspaceId: 'w' })).toEqual({ paneId: 'shell' });
  expect(written).toEqual([]); // the answer does not wait for the shell
  ready.resolve();
  return { written, print: (text: string) => void (printed += text) };
};

test('the command is typed once the shell is ready', async () => {
  const { written } = await login('codex');
  await expect.poll(() => written.map(([data]) => data)).toEqual(['codex login\r']);
});

test('Claude Code is told to sign in once it has drawn its screen, with a key press of its own', async () => {
  const home = makeFolder();
  const folder = join(home, 'sign-in');
  vi.stubEnv('HOME', home);
  onTestFinished(() => void vi.unstubAllEnvs());
  writeFileSync(join(home, '.claude.json'), '{}');

  const { written, print } = await login('claude', folder);
  const { projects } = JSON.parse(readFileSync(join(home, '.claude.json'), 'utf8')) as { projects: object };
  expect(projects).toEqual({ [folder]: { hasTrustDialogAccepted: true } }); // the question would swallow what is typed
  await new Promise((resolve) => setTimeout(resolve, 2500)); // it loads
  print('Claude Code');
  const drawing = setInterval(() => print('.'), 100);
  await new Promise((resolve) => setTimeout(resolve, 500));
  clearInterval(drawing);
  const drawn = Date.now();
  await expect.poll(() => written).toHaveLength(3);
  expect(written.map(([data]) => data)).toEqual(['claude\r', '/login', '\r']);
  expect(written[1]![1] - drawn).toBeGreaterThan(1200);
});
