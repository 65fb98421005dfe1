/** Before the tests of this folder: installs the CLIs, and sees to a user who may run them. */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** `id` is missing where the tests' own user runs the app. */
    runner: { id?: number; checkout: string; node: string };
  }
}

/** Claude Code refuses its bypass mode as root, and Gemini CLI trusts files of root's more than a user's. */
const NOBODY = 65534;

const here = import.meta.dirname;
const checkout = realpathSync(path.join(here, '../..'));

export default function setup({ provide }: TestProject) {
  install();
  const inPlace = { checkout, node: process.execPath };
  if (process.getuid?.() !== 0) return provide('runner', inPlace);
  if (isOpenToNobody()) return provide('runner', { id: NOBODY, ...inPlace });

  const copy = mkdtempSync('/tmp/evu-checkout-');
  const node = path.join(copy, 'node');
  execFileSync('cp', ['-a', '--reflink=auto', `${checkout}/.`, copy]);
  execFileSync('cp', [process.execPath, node]);
  execFileSync('chmod', ['-R', 'a+rX', copy]);
  provide('runner', { id: NOBODY, checkout: copy, node });
  return () => rmSync(copy, { recursive: true, force: true });
}

const changed = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;

const install = () => {
  const done = path.join(here, 'node_modules/.ready');
  if (changed(done) > changed(path.join(here, 'package-lock.json'))) return;
  console.log('Installing Claude Code, Codex and Gemini CLI…');
  const options = { cwd: here, stdio: 'inherit' } as const;
  execFileSync(
    'npm',
    ['ci', '--prefix', here, '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'],
    options,
  );
  // The one script that is needed: it puts the program for this platform in its place.
  execFileSync(process.execPath, ['node_modules/@anthropic-ai/claude-code/install.cjs'], options);
  writeFileSync(done, '');
};

const isOpenToNobody = () => {
  const files = ['package.json', 'dist/main/main.js', 'test/realClis/node_modules/.ready'];
  const read = 'for (const file of process.argv.slice(1)) fs.readFileSync(file)';
  const args = ['-e', read, ...files.map((file) => path.join(checkout, file))];
  return spawnSync(process.execPath, args, { uid: NOBODY, gid: NOBODY, cwd: '/', env: {} }).status === 0;
};
