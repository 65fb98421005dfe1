/** macOS, through `osascript` and `desktop.js`. Coordinates are points, not pixels. */
import { fileURLToPath } from 'node:url';
import { run } from '../../../common/run.ts';
import { type DesktopDriver, DesktopError, type InputTarget, type MouseButton, windowGone } from '../../contract.ts';
import { MAX_DESKTOP_ELEMENTS, parseRawElements } from '../../elements.ts';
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
import { toMacKey } from './keys.ts';

const SCRIPT = fileURLToPath(new URL('./desktop.js', import.meta.url));

const PRIVACY = 'System Settings → Privacy & Security';
const MAC_SCREEN_PERMISSION_MESSAGE = `macOS has not given Halvek Evu the Screen Recording permission for this run. Ask the user to enable Halvek Evu in ${PRIVACY} → Screen Recording and then QUIT and reopen Halvek Evu (macOS only applies it after a restart). It will not be asked again in this run.`;

export class MacDesktopDriver implements DesktopDriver {
  readonly typingPiece = 100;
  readonly #env: NodeJS.ProcessEnv;
  /** Each of the system's prompts is raised once in a run of the app. */
  #postAccessAsked = false;
  #screenAccessAsked = false;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async capabilities() {
    const hint = `needs the Accessibility (input) and Screen Recording (screenshot) permissions for Halvek Evu in ${PRIVACY}`;
    const by = (tool: string) => ({ available: true, tool, hint });
    const [input, screenshot] = [by('osascript'), by('screencapture')];
    return { platform: 'darwin', sessionType: 'unknown', input, screenshot, windows: input } as const;
  }

  async screenSize() {
    const { width, height } = readScreenSize(await this.#script('screenSize'));
    return { width, height };
  }

  moveMouse(x: number, y: number) {
    return this.#input('move', { x, y });
  }

  click(x: number, y: number, button: MouseButton, double = false, into?: InputTarget) {
    return this.#input('click', { x, y, button, repeat: double ? 2 : 1, into });
  }

  type(text: string, into?: InputTarget) {
    return this.#input('type', { text, into });
  }

  async press(combo: string, into?: InputTarget) {
    await this.#input('press', { ...toMacKey(combo), into });
  }

  /** A positive value of the system's wheel scrolls up. */
  scroll(dx: number, dy: number) {
    return this.#input('scroll', { dx: -Math.trunc(dx), dy: -Math.trunc(dy) });
  }

  /** Without the permission `screencapture` succeeds, with the wallpaper alone. */
  async screenshot(pathPng: string) {
    if ((await this.#script('screenAccess', { ask: !this.#screenAccessAsked }, 30_000)) === 'NO_SCREEN_ACCESS') {
      this.#screenAccessAsked = true;
      throw new DesktopError('DESKTOP_PERMISSION', MAC_SCREEN_PERMISSION_MESSAGE);
    }
    const { ok } = await run('screencapture', ['-x', '-t', 'png', pathPng], {
      env: this.#env,
      timeoutMs: SCREENSHOT_MS,
    });
    if (!ok) {
      throw failed(
        `screencapture failed. Grant Halvek Evu the Screen Recording permission (${PRIVACY} → Screen Recording).`,
      );
    }
  }

  async listWindows() {
    return readWindows(await this.#script('listWindows'));
  }

  async activeWindow() {
    return readWindows(await this.#script('activeWindow'))[0] ?? null;
  }

  async activateWindow(id: string) {
    const output = await this.#script('activateWindow', { id });
    if (output === 'NO_WINDOW') throw windowGone(id);
  }

  async listElements(windowId?: string) {
    const args = { window: windowId ?? null, limit: MAX_DESKTOP_ELEMENTS };
    return parseRawElements(await this.#script('listElements', args, ELEMENTS_MS));
  }

  /** Input never succeeds without the script's word for it. */
  async #input(operation: string, args: Record<string, unknown> & { x?: number; y?: number }): Promise<void> {
    const output = await this.#script(operation, { ...args, ask: !this.#postAccessAsked });
    if (output === 'OK') return;
    if (output === 'OTHER_WINDOW') throw otherWindow();
    if (output === 'NO_POST_ACCESS') {
      this.#postAccessAsked = true;
      throw new DesktopError(
        'DESKTOP_PERMISSION',
        `macOS refused Halvek Evu permission to control the mouse (${operation}). Enable Halvek Evu in ${PRIVACY} → Accessibility (turn it off and on again if it is already listed), then retry.`,
      );
    }
    if (output !== 'NOT_MOVED') throw unconfirmed(`osascript ${operation}`, output.slice(0, 80));
    throw failed(
      `The pointer did not reach ${args.x},${args.y}, so nothing was ${operation === 'click' ? 'clicked' : 'moved'}. The point is outside the screen (coordinates are screen POINTS, see computer_screenshot's screen size) or macOS dropped the event — check Halvek Evu in ${PRIVACY} → Accessibility.`,
    );
  }

  async #script(operation: string, args: object = {}, timeoutMs = SCRIPT_MS): Promise<string> {
    const result = await runScript('osascript', ['-l', 'JavaScript', SCRIPT, operation], args, this.#env, timeoutMs);
    if (result.ok) return result.stdout.trim();
    // The script's path begins the line, and would push the reason out of it.
    const failure = failureOf(`osascript ${operation}`, { ...result, stderr: result.stderr.replace(`${SCRIPT}:`, '') });
    const refused = /not allowed|assistive|-1719|-25211/i.test(failure);
    throw failed(
      refused ? `${failure} Grant Halvek Evu the Accessibility permission (${PRIVACY} → Accessibility).` : failure,
    );
  }
}
