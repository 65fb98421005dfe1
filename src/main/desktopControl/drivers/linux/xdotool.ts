/** One xdotool that does a command at a time, so that the screen can be looked at right before each act. */
import { PassThrough } from 'node:stream';
import { run, type RunResult } from '../../../common/run.ts';
import { DesktopError, type InputTarget } from '../../contract.ts';

/** What the commands have printed. One that fails prints nothing, and the others follow all the same. */
export type Ask = (...commands: string[]) => Promise<string>;

/** After a question about a window, keys and buttons would else be sent to that one as messages, which programs ignore. */
export const FOR_REAL = '--window 0';

/** Prints two numbers, and nothing else does: the sign that all before it is done. */
const LAST = 'getdisplaygeometry';
const LAST_ANSWER = /^\d+ \d+\n$/m;

export const programFailed = (program: string, { stderr, ended, code }: RunResult): DesktopError => {
  const reason = stderr.trim().split('\n')[0]!.trim() || `exit code ${ended === 'exit' ? code : ended}`;
  return new DesktopError('DESKTOP_FAILED', `${program} failed: ${reason}`);
};

/** Gives what xdotool complained of. It outlives the app, or a key could stay down; at the end of its input it ends. */
export const withXdotool = async (env: NodeJS.ProcessEnv, talk: (ask: Ask) => Promise<void>): Promise<string> => {
  const input = new PassThrough();
  let heard = '';
  let answer = () => {};
  const onOutput = (text: string, stream: 'stdout' | 'stderr') => {
    if (stream === 'stderr') return;
    heard += text;
    if (LAST_ANSWER.test(heard)) answer();
  };
  const ended = run('xdotool', ['-'], { env, input, timeoutMs: 30_000, outlivesApp: true, onOutput });
  const ask: Ask = (...commands) => {
    heard = '';
    const answered = new Promise<string>((done) => (answer = () => done(heard)));
    input.write([...commands, LAST, ''].join('\n'));
    const failed = ended.then((result) => {
      throw programFailed('xdotool', result);
    });
    return Promise.race([answered, failed]);
  };
  try {
    await talk(ask);
  } finally {
    input.end();
  }
  return (await ended).stderr;
};

/** X gives each program a range of so many numbers for its windows. */
const PROGRAM_RANGE = 2 ** 21;
export const isSameProgram = (window: string, other: string): boolean =>
  Math.floor(Number(window) / PROGRAM_RANGE) === Math.floor(Number(other) / PROGRAM_RANGE);

/** Where keys go. The window manager names another window as active only after that one has got the focus. */
export const FOCUS = ['getactivewindow', 'getmouselocation', 'getwindowfocus'];

/** By the answer to `FOCUS`. A program's menu can hold the focus while its window is the active one. */
export const isElsewhere = (answer: string, into: InputTarget): boolean => {
  const [, active = null, focus = null] = /^(?:(\d+)\n)?x:.*\n(?:(\d+)\n)?/.exec(answer) ?? [];
  if (into === undefined) return false;
  return active !== into || (into !== null && Number(focus) >= PROGRAM_RANGE && !isSameProgram(focus!, into));
};

/** The answers to `getmouselocation`, with the window that a click there would reach. */
export const placesIn = (answer: string) =>
  [...answer.matchAll(/^x:(-?\d+) y:(-?\d+) screen:\d+ window:(\d+)$/gm)].map(([, x, y, window]) => ({
    x: Number(x),
    y: Number(y),
    window: window!,
  }));
