import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { isRunning } from '../../../test/support/isRunning.ts';
import { RunOutput } from './runOutput.ts';
import { CliProcess, programOfScript, type ProcessEnd } from './cliProcess.ts';

/** The first event of a process that runs the script, and its end. */
const run = (script: string) => {
  const { promise: ended, resolve: onEnd } = Promise.withResolvers<ProcessEnd>();
  const { promise: started, resolve: onEvent } = Promise.withResolvers<object>();
  const cli = new CliProcess({
    program: { file: 'sh', args: ['-c'] },
    args: [script],
    cwd: tmpdir(),
    env: process.env,
    input: null,
    output: new RunOutput(() => {}),
    onEvent,
    onEnd,
  });
  return { cli, started, ended };
};

test('a CLI that does not heed its stop is ended by force', async () => {
  const { cli, started, ended } = run(`trap '' TERM; echo '{}'; sleep 60`);
  await started;
  cli.stop();
  expect(await ended).toEqual({ code: 137, isKilled: true });
});

test('a killed CLI takes along the servers that it started', async () => {
  // The server keeps the CLI's outputs open, and does not heed signals that can be ignored.
  const { started, ended } = run(`(trap '' TERM HUP; sleep 60) & echo "{\\"cli\\":$$,\\"server\\":$!}"; wait`);
  const { cli, server } = (await started) as { cli: number; server: number };
  process.kill(cli, 'SIGKILL');
  expect(await ended).toEqual({ code: 137, isKilled: true });
  await expect.poll(() => isRunning(server)).toBe(false);
});

test('a code that looks like a signal is none', async () => {
  expect(await run('exit 144').ended).toEqual({ code: 144, isKilled: false });
});

test.each([
  [
    '"%_prog%  "%dp0%\\node_modules\\codex\\bin\\codex.js" %*',
    { file: 'node', args: ['/npm/node_modules/codex/bin/codex.js'] },
  ],
  ['"%~dp0\\node_modules\\claude\\claude.exe"   %*', { file: '/npm/node_modules/claude/claude.exe', args: [] }],
  ['@echo off', null],
])('the program behind a script of npm: %s', (lastLine, program) => {
  const script = `@ECHO off\r\nIF EXIST "%dp0%\\node.exe" (\r\n  SET "_prog=%dp0%\\node.exe"\r\n)\r\n${lastLine}\r\n`;
  expect(programOfScript('/npm/cli.cmd', script)).toEqual(program);
});
