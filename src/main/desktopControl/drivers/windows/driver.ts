/** Windows, through PowerShell and `desktop.ps1`. Coordinates are pixels of the rectangle around all monitors. */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { run } from '../../../common/run.ts';
import { type DesktopDriver, type InputTarget, type MouseButton, windowGone } from '../../contract.ts';
import { parseRawElements } from '../../elements.ts';
import {
  ELEMENTS_MS,
  failed,
  failureOf,
  otherWindow,
  readScreenSize,
  readWindows,
  runScript,
  SCREENSHOT_MS,
  SCRIPT_MS,
  unconfirmed,
} from '../scripted.ts';
import { escapeSendKeys, toWindowsVk } from './keys.ts';

const SCRIPT = new URL('./desktop.ps1', import.meta.url);
const SOURCE = fileURLToPath(new URL('./EvuU32.cs', import.meta.url));

const POWERSHELL = 'powershell.exe';
const QUIET = ['-NoProfile', '-NonInteractive'];
const MOUSE_FLAGS = { left: { down: 2, up: 4 }, right: { down: 8, up: 16 }, middle: { down: 32, up: 64 } };
const WHEEL_DELTA = 120;
/** How many elements are read; some of them are dropped afterwards. */
const RAW_ELEMENTS = 400;

const encodePowerShell = (script: string) => Buffer.from(script, 'utf16le').toString('base64');

export class WindowsDesktopDriver implements DesktopDriver {
  readonly typingPiece = 200;
  readonly #env: NodeJS.ProcessEnv;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async capabilities() {
    const probe = [...QUIET, '-Command', '$PSVersionTable.PSVersion.Major'];
    const { ok } = await run(POWERSHELL, probe, { env: this.#env, timeoutMs: 10_000 });
    const entry = ok
      ? { available: true, tool: 'powershell' }
      : { available: false, tool: null, hint: 'Windows PowerShell (powershell.exe) was not found on PATH.' };
    return { platform: 'win32', sessionType: 'unknown', input: entry, screenshot: entry, windows: entry } as const;
  }

  async screenSize() {
    return readScreenSize(await this.#script('screenSize'));
  }

  moveMouse(x: number, y: number) {
    return this.#input('move', { x, y });
  }

  click(x: number, y: number, button: MouseButton, double = false, into?: InputTarget) {
    return this.#input('click', { x, y, ...MOUSE_FLAGS[button], repeat: double ? 2 : 1, into });
  }

  type(text: string, into?: InputTarget) {
    return this.#input('type', { keys: escapeSendKeys(text), into });
  }

  async press(combo: string, into?: InputTarget) {
    await this.#input('press', { ...toWindowsVk(combo), into });
  }

  /** A positive value of the system's wheel scrolls up, or to the right. */
  scroll(dx: number, dy: number) {
    return this.#input('scroll', { dx: Math.trunc(dx) * WHEEL_DELTA, dy: -Math.trunc(dy) * WHEEL_DELTA });
  }

  async screenshot(path: string) {
    await this.#script('screenshot', { path }, SCREENSHOT_MS);
  }

  async listWindows() {
    return readWindows(await this.#script('listWindows'));
  }

  async activeWindow() {
    return readWindows(await this.#script('activeWindow'))[0] ?? null;
  }

  async activateWindow(id: string) {
    const output = await this.#script('activateWindow', { id });
    if (output.endsWith('NO_WINDOW')) throw windowGone(id);
  }

  async listElements(windowId?: string) {
    const args = { window: windowId ?? null, limit: RAW_ELEMENTS };
    return parseRawElements(await this.#script('listElements', args, ELEMENTS_MS));
  }

  /** Input never succeeds without the script's word for it, which may follow other lines. */
  async #input(operation: string, args: object): Promise<void> {
    const output = await this.#script(operation, args);
    if (output.endsWith('OTHER_WINDOW')) throw otherWindow();
    if (!output.endsWith('OK')) throw unconfirmed(`PowerShell ${operation}`, output.slice(-80));
  }

  /** An encoded command, since a company's policy may forbid script files whatever we ask for. */
  async #script(operation: string, args: object = {}, timeoutMs = SCRIPT_MS): Promise<string> {
    const argv = [
      ...QUIET,
      '-ExecutionPolicy',
      'Bypass',
      '-EncodedCommand',
      encodePowerShell(await readFile(SCRIPT, 'utf8')),
    ];
    const result = await runScript(POWERSHELL, argv, { ...args, operation, source: SOURCE }, this.#env, timeoutMs);
    if (!result.ok) throw failed(failureOf(`PowerShell ${operation}`, result));
    return result.stdout.trim();
  }
}
