import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { DependencyId } from '@halvek/shared/domain/dependencies';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DependencyInstaller } from './install.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'evu-install-test-'));
  for (const name of ['bin', 'tmp', 'cache']) mkdirSync(join(root, name));
  vi.stubEnv('PATH', `${root}/bin:/bin:/usr/bin`);
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
  vi.stubEnv('ROOT', root);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

const program = (name: string, script: string) =>
  writeFileSync(join(root, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

const install = async (ids: DependencyId[], { installed = [] as string[], timeoutMs = 10_000 } = {}) => {
  const lines: string[] = [];
  const refreshPath = vi.fn<() => Promise<void>>(async () => {});
  const installer = new DependencyInstaller({
    detectClis: async () => installed.map((adapter) => ({ adapter, installed: true, version: '1' }) as CliInfo),
    browserCache: join(root, 'cache'),
    timeoutMs,
    refreshPath,
  });
  const results = await installer.installMany(ids, ({ id, status, line }) => lines.push(`${id} ${status}: ${line}`));
  expect(readdirSync(join(root, 'tmp'))).toEqual([]);
  return {
    installer,
    lines,
    messages: results.map(({ message }) => message),
    refreshes: refreshPath.mock.calls.length,
  };
};

test('installs each missing program once, reports its lines, and goes on after a failure', async () => {
  program(
    'npm',
    'printf "one\\r\\n\\n"; printf "tw"; sleep 0.05; printf "o"; echo "$3" | grep -q openai || { echo denied >&2; exit 243; }',
  );
  const { lines, messages, refreshes } = await install(['claude', 'codex', 'codex', 'gemini'], {
    installed: ['gemini'],
  });
  expect(lines).toEqual([
    'claude pending: null',
    'claude installing: $ npm install -g @anthropic-ai/claude-code',
    'claude installing: one',
    'claude installing: denied',
    'claude installing: two',
    'claude error: npm install -g @anthropic-ai/claude-code exited with code 243 — two',
    'codex pending: null',
    'codex installing: $ npm install -g @openai/codex',
    'codex installing: one',
    'codex installing: two',
    'codex done: null',
    'gemini skipped: null',
  ]);
  expect(messages.slice(1)).toEqual(['installed', 'already installed']);
  expect(refreshes).toBe(1);
});

test('what is asked for twice at once is installed once', async () => {
  const { installer } = await install([]);
  program(
    'npx',
    `sleep 0.1; for kind in chromium chromium_headless_shell; do
    mkdir "$ROOT/cache/$kind-1" && touch "$ROOT/cache/$kind-1/INSTALLATION_COMPLETE"
  done`,
  );
  const both = await Promise.all([1, 2].map(() => installer.installMany(['playwright'], () => {})));
  expect(both.flat().map(({ message }) => message)).toEqual(['installed', 'already installed']);
});

test("a vendor's script runs only when all of it has arrived", async () => {
  // The last two arguments are the file and the address.
  program('curl', 'while [ $# -gt 2 ]; do shift; done; echo "touch $ROOT/ran; echo from $2" > "$1"; exit $CODE');
  vi.stubEnv('CODE', '18');
  expect(await install(['grok'])).toMatchObject({
    messages: ['curl -fsSL https://x.ai/cli/install.sh | bash exited with code 18'],
    refreshes: 0,
  });
  expect(readdirSync(root)).not.toContain('ran');
  vi.stubEnv('CODE', '0');
  const { lines, messages } = await install(['cursor']);
  expect([lines.at(-2), messages]).toEqual(['cursor installing: from https://cursor.com/install', ['installed']]);
  expect(readdirSync(root)).toContain('ran');
});

test('says why an installer did not start or did not end', async () => {
  program('npx', 'sleep 30');
  vi.stubEnv('PATH', `${root}/bin`);
  expect((await install(['claude'])).messages).toEqual([
    'npm install -g @anthropic-ai/claude-code failed: spawn npm ENOENT',
  ]);
  vi.stubEnv('PATH', `${root}/bin:/bin`);
  expect((await install(['playwright'], { timeoutMs: 600 })).messages).toEqual([
    'npx playwright@1.62.1 install chromium timed out after 1s',
  ]);
});

test('a browser counts once its download is complete', async () => {
  const { installer } = await install([]);
  const rows = async () => (await installer.detect()).map(({ id, installed, required }) => [id, installed, required]);
  mkdirSync(join(root, 'cache/chromium-1187'));
  expect(await rows()).toEqual([
    ...['claude', 'codex', 'gemini', 'grok', 'cursor'].map((id) => [id, false, true]),
    ['playwright', false, false],
  ]);
  mkdirSync(join(root, 'cache/chromium_headless_shell-1187'));
  writeFileSync(join(root, 'cache/chromium_headless_shell-1187/INSTALLATION_COMPLETE'), '');
  expect((await rows()).at(-1)).toEqual(['playwright', true, false]);
});

test("where npm's global folder cannot be written, a program goes into the home folder", async () => {
  vi.stubEnv('HOME', root);
  program('npm', 'if [ "$1" = config ]; then echo "$ROOT/bin/npm"; else echo "$@"; fi'); // not even root writes into a file
  const { installer, lines } = await install(['codex']);
  const options = (home: string) => `-g --prefix ${home}/.npm-global --globalconfig ${home}/bin/npm @openai/codex`;
  expect(lines).toContain(`codex installing: install ${options(root)}`);
  expect((await installer.detect())[1]!.installCommand).toBe(`npm install ${options('~')}`);
});
