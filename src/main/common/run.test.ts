import { mkdtemp, mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isRunning } from '../../../test/support/isRunning.ts';
import { resolveOnPath, scriptCommand } from './program.ts';
import { run } from './run.ts';

let folder: string;
beforeAll(async () => (folder = await mkdtemp(join(tmpdir(), 'evu-run-'))));
afterAll(() => rm(folder, { recursive: true, force: true }));

test('gives input, collects both streams and the exit code', async () => {
  const result = await run('sh', ['-c', 'cat; echo oops >&2; exit 3'], { timeoutMs: 5000, input: 'olá' });
  expect(result).toEqual({ ended: 'exit', ok: false, code: 3, stdout: 'olá', stderr: 'oops\n' });
  for (const [program, ...args] of [['no-such-program'], ['echo', 'x'.repeat(3_000_000)]])
    expect(await run(program!, args, { timeoutMs: 5000 })).toMatchObject({ ended: 'notStarted', ok: false });
});

test('ends a hanging program with everything that it started', async () => {
  // The wrapper ignores polite signals; its child holds the streams open.
  const started = performance.now();
  const { ended, stdout } = await run('sh', ['-c', 'trap "" TERM; sleep 30 & echo $!; wait'], { timeoutMs: 300 });
  expect(ended).toBe('timeout');
  expect(performance.now() - started).toBeLessThan(3000);
  await expect.poll(() => isRunning(Number(stdout))).toBe(false);
});

test('does not wait for a helper that stays in the background', async () => {
  const { ok, stdout } = await run('sh', ['-c', 'sleep 30 & echo $!'], { timeoutMs: 10_000 });
  expect(ok).toBe(true);
  process.kill(Number(stdout));
});

test('stops a program that floods, and one that nobody wants any more', async () => {
  expect(await run('yes', [], { timeoutMs: 5000, maxOutputBytes: 100_000 })).toMatchObject({ ended: 'tooMuchOutput' });
  expect(await run('sleep', ['30'], { timeoutMs: 5000, signal: AbortSignal.timeout(50) })).toMatchObject({
    ended: 'aborted',
    ok: false,
  });
});

test('finds a program on the PATH, past folders and plain files of its name', async () => {
  await mkdir(join(folder, 'a/tool'), { recursive: true });
  await mkdir(join(folder, 'b'));
  await mkdir(join(folder, 'c'));
  await writeFile(join(folder, 'b/tool'), '');
  await writeFile(join(folder, 'c/tool'), '', { mode: 0o755 });
  const path = ['a', 'b', 'c'].map((name) => join(folder, name)).join(delimiter);
  expect(await resolveOnPath('tool', path)).toBe(join(folder, 'c/tool'));
  expect(await resolveOnPath('./c/tool', path, folder)).toBe(join(folder, 'c/tool'));
  expect(await resolveOnPath('tool', '', join(folder, 'c'))).toBe(join(folder, 'c/tool'));
  expect(await resolveOnPath('other', path)).toBeNull();
});

test('an argument cannot leave the command line of a Windows script', () => {
  const { file, args } = scriptCommand('C:\\npm\\claude.cmd', ['--model', 'a" & calc & "%PATH%']);
  expect([file, ...args.slice(0, 3)]).toEqual(['cmd.exe', '/d', '/s', '/c']);
  // Two readings of the line, each of which takes one "^" away, must meet no bare sign with a meaning.
  const once = args[3]!.slice(1, -1).replace(/\^(.)/g, (_, sign: string) => (sign === '^' ? '^' : 'x'));
  expect(once.replace(/\^./g, 'x')).not.toMatch(/[&|<>%"]/);
});
