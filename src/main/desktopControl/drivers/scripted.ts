/** What the drivers of macOS and Windows share: each operation is one run of a script, which prints its answer. */
import { run, type RunResult } from '../../common/run.ts';
import { listOf, numberOf, objectOf, parseObject } from '../../common/jsonFields.ts';
import { DesktopError, type DesktopWindow, OtherWindowError } from '../contract.ts';

export const SCRIPT_MS = 15_000;
export const SCREENSHOT_MS = 20_000;
export const ELEMENTS_MS = 30_000;

export const failed = (message: string) => new DesktopError('DESKTOP_FAILED', message);

/** The arguments go by the environment: they are never script, and a typed password is not in the process list. */
export const runScript = (program: string, argv: string[], args: object, env: NodeJS.ProcessEnv, timeoutMs: number) =>
  run(program, argv, {
    env: { ...env, EVU_DESKTOP_ARGS: JSON.stringify(args) },
    timeoutMs,
    maxOutputBytes: 8 * 1024 * 1024,
  });

/** `what` is the program and its operation. Lines of PowerShell's own XML say nothing to a reader. */
export const failureOf = (what: string, { stderr }: RunResult): string => {
  const lines = stderr.split('\n').map((line) => line.trim());
  const line = lines.find((it) => it && !/^(#< CLIXML|<Objs )/.test(it));
  return line ? `${what} failed: ${line.slice(0, 200).replace(/\.$/, '')}.` : `${what} failed.`;
};

export const unconfirmed = (what: string, output: string) =>
  failed(`${what} did not confirm the action${output && ` (${output})`}.`);

export const readScreenSize = (output: string) => {
  const fields = objectOf(parseObject(output));
  const whole = (name: string) => Math.round(numberOf(fields[name]) ?? 0);
  if (!whole('width') || !whole('height')) throw failed('Unreadable screen size.');
  return { width: whole('width'), height: whole('height'), x: whole('x'), y: whole('y') };
};

/** From a list, one window, "null" or nothing. */
export const readWindows = (output: string): DesktopWindow[] =>
  listOf([JSON.parse(output || '[]')].flat()).flatMap(({ id, title }) =>
    typeof title === 'string' ? [{ id: String(id), title }] : [],
  );

export const otherWindow = () => new OtherWindowError('Another window is in the way, so nothing was sent.');

export const badKey = (word: string, lastFunctionKey: string) =>
  new DesktopError(
    'BAD_KEY',
    `"${word}" is not a key this driver knows (letters, digits, F1-${lastFunctionKey}, enter, esc, tab, arrows…).`,
  );
