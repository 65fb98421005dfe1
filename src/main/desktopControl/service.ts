import { chmod, rm } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { createShotFile } from '../common/shotFile.ts';
import { TYPING_MAX_WAIT_MS, TYPING_PAUSE_MS } from '../common/personTypes.ts';
import { type AgentCall, DesktopAgent, type Seen } from './agent.ts';
import {
  type DesktopDriver,
  DesktopError,
  type DesktopResult,
  type InputTarget,
  type MouseButton,
  type NativeCapture,
  OtherWindowError,
  PERMISSION_CODES,
  type ScreenArea,
} from './contract.ts';
import { comboWords } from './drivers/combo.ts';

const MAX_WINDOWS = 40;
const IS_TYPING = 'The user is typing, and this would take the keyboard from them. Nothing was done: try again later.';
const notArrived = (missing: number, all: number) =>
  `${all} characters were typed, but ${missing} of them are not in the field that has the focus. Look whether the program has taken them or lost them before you go on.`;
const NATIVE = { available: true, tool: 'runtime display capture', note: 'native capture (Wayland-safe)' };

const guard = async <Fields extends object = object>(
  work: () => Promise<Fields | void>,
): Promise<DesktopResult<Fields>> => {
  try {
    return { ok: true, ...((await work()) as Fields) };
  } catch (error) {
    const code = error instanceof DesktopError ? error.code : 'DESKTOP_FAILED';
    return { ok: false, code, message: (error as Error | null)?.message || String(error) };
  }
};

/** The one way to the computer's mouse, keyboard, screen and windows. Failures are answered, never thrown. */
export class DesktopControlService {
  /** The window of our strip. For agents it is not there. */
  stripId: string | null = null;
  /** Moves our strip from where the pointer is to go: a click there would hit the strip instead of the program. */
  makeWay: (x: number, y: number) => Promise<void> = async () => {};
  readonly #driver: DesktopDriver;
  readonly #nativeCapture: NativeCapture | undefined;
  readonly #seenBy = new Map<string, Seen>();
  #isClosed = false;

  constructor(driver: DesktopDriver, nativeCapture?: NativeCapture) {
    this.#driver = driver;
    this.#nativeCapture = nativeCapture;
  }

  /** For one call of the agent with this name. */
  agent(name: string, call: AgentCall): DesktopAgent {
    const seen = this.#seenBy.get(name) ?? {};
    this.#seenBy.set(name, seen);
    return new DesktopAgent(this, seen, call);
  }

  status() {
    return guard(async () => {
      const able = await this.#driver.capabilities();
      const screen = await this.#driver.screenSize().catch(() => null);
      const screenshot = this.#nativeCapture && !able.screenshot.available ? NATIVE : able.screenshot;
      return { ...able, screenshot, screen };
    });
  }

  screenshot() {
    return guard(async () => {
      const path = await createShotFile('desktop');
      try {
        const taken = await this.#capture(path);
        await chmod(path, 0o600); // a program may have made the file anew
        return { path, ...taken };
      } catch (error) {
        await rm(path, { force: true });
        throw error;
      }
    });
  }

  /** The portal, then the system's program: the runtime's capture costs a whole browser. */
  async #capture(path: string): Promise<{ via: 'cli' | 'native'; region?: ScreenArea; nativeError?: string }> {
    const offered = await guard(async () => ({ shown: await this.#driver.capture?.(path) }));
    if (offered.ok && offered.shown) return { via: 'native', ...offered.shown };
    if (!offered.ok && PERMISSION_CODES.has(offered.code)) throw new DesktopError(offered.code, offered.message);
    const first = await guard(() => this.#driver.screenshot(path));
    if (first.ok) return { via: 'cli', ...(!offered.ok && { nativeError: offered.message }) };
    const capture = this.#nativeCapture;
    if (!capture || PERMISSION_CODES.has(first.code)) throw new DesktopError(first.code, first.message);
    const second = await guard(async () => ({ region: await capture(path) }));
    if (second.ok) return { via: 'native', ...(second.region && { region: second.region }) };
    if (PERMISSION_CODES.has(second.code)) throw new DesktopError(second.code, second.message);
    throw new DesktopError(first.code, `${first.message} The app's own capture failed too: ${second.message}`);
  }

  screenSize() {
    return guard(() => this.#driver.screenSize());
  }

  prepareInput(combo?: string) {
    return guard(async () => {
      if (combo !== undefined) comboWords(combo); // a bad one raises no dialog
      await this.#driver.prepareInput?.();
    });
  }

  /** Waits until the person does not type. */
  typingPauses(goesOn: () => boolean, maxWaitMs = TYPING_MAX_WAIT_MS, onWait = () => {}) {
    return guard(async () => {
      const end = Date.now() + maxWaitMs;
      for (let hasWaited = false; ; hasWaited = true) {
        const left = ((await this.#driver.typedAt?.()) ?? 0) + TYPING_PAUSE_MS - Date.now();
        if (left <= 0 || !goesOn()) return { hasWaited };
        if (Date.now() >= end) throw new DesktopError('DESKTOP_FAILED', IS_TYPING);
        if (!hasWaited) onWait();
        await wait(left);
      }
    });
  }

  async hasTypedSince(then: number): Promise<boolean> {
    return ((await this.#driver.typedAt?.().catch(() => 0)) ?? 0) > then;
  }

  move(x: number, y: number) {
    return guard(async () => {
      await this.makeWay(x, y);
      await this.#driver.moveMouse(x, y);
    });
  }

  click(x: number, y: number, button: MouseButton, double: boolean, into?: InputTarget) {
    return guard(async () => {
      await this.makeWay(x, y);
      await this.#driver.click(x, y, button, double, into);
    });
  }

  /**
   * Types in pieces, and asks before each whether to go on: a program that is ended in mid-text leaves a key down.
   * `arrived` where the program tells that the text is there.
   */
  type(text: string, into?: InputTarget, goesOn: () => boolean | Promise<boolean> = () => true) {
    return guard(async () => {
      const characters = text.match(/\r\n|./gsu) ?? [];
      const piece = this.#driver.typingPiece ?? characters.length;
      const countMissing = await this.#driver.awaitField?.(into);
      const stoppedAfter = (done: number) => `Typing was stopped after ${done} of ${characters.length} characters.`;
      for (let done = 0; done < characters.length; done += piece) {
        if (this.#isClosed || !(await goesOn())) throw new DesktopError('DESKTOP_FAILED', stoppedAfter(done));
        const typing = this.#driver.type(characters.slice(done, done + piece).join(''), into);
        await this.#sent(typing, stoppedAfter, done);
      }
      const missing = await countMissing?.(text);
      if (missing) throw new DesktopError('DESKTOP_FAILED', notArrived(missing, characters.length));
      return missing === 0 ? { arrived: true } : {};
    });
  }

  /** Or says what was done, and which window is in the way, as its title is for the caller to quote. */
  async #sent(input: Promise<void>, whatWasDone: (typed: number) => string, before = 0): Promise<void> {
    try {
      await input;
    } catch (error) {
      if (!(error instanceof DesktopError)) throw error;
      const typed = before + error.typed;
      if (!(error instanceof OtherWindowError)) {
        throw typed > 0 ? new DesktopError(error.code, `${error.message} ${whatWasDone(typed)}`) : error;
      }
      const window = await this.#driver.activeWindow?.().catch(() => null);
      const front = window ? `The window ${window.id} is in front` : 'No window is in front';
      throw new OtherWindowError(`${front}, not the one that you looked at last. ${whatWasDone(typed)}`);
    }
  }

  press(combo: string, into?: InputTarget) {
    return guard(() => this.#sent(this.#driver.press(combo, into), () => 'Nothing was pressed.'));
  }

  scroll(dx: number, dy: number) {
    return guard(() => this.#driver.scroll(dx, dy));
  }

  windows(limit = MAX_WINDOWS) {
    return guard(async () => ({ windows: (await this.#windows()).slice(0, limit) }));
  }

  async #windows() {
    return (await this.#driver.listWindows()).filter(({ id }) => id !== this.stripId);
  }

  /** The agent's text is only compared with our own list; it never reaches a program. */
  findWindow(idOrTitle: string, { byTitle = false } = {}) {
    return guard(async () => {
      const windows = await this.#windows();
      const found =
        windows.find(({ id }) => id === idOrTitle) ??
        windows.find(({ title }) => byTitle && title.toLowerCase().includes(idOrTitle.toLowerCase()));
      if (found) return { id: found.id };
      const visible = windows.slice(0, MAX_WINDOWS).map(({ id, title }) => `${id} ("${title.slice(0, 40)}")`);
      const list = visible.join(', ') || 'none';
      throw new DesktopError('NO_WINDOW', `No window matches "${idOrTitle}". Visible windows: ${list}.`);
    });
  }

  /** Brings it to the front at once, if `findWindow` has just given the id. */
  turnTo(id: string, pauseMs?: number) {
    return guard(() => this.#driver.activateWindow(id, pauseMs));
  }

  async activateWindow(idOrTitle: string, options?: { byTitle: boolean }) {
    const found = await this.findWindow(idOrTitle, options);
    return found.ok ? this.turnTo(found.id) : found;
  }

  /** True when it has taken the keyboard from nobody. */
  async openStrip(width: number, height: number, open: () => Promise<void>): Promise<boolean> {
    this.stripId = null;
    const driver = this.#driver;
    if (driver.openUnfocused) this.stripId = await driver.openUnfocused(width, height, open);
    else await open();
    return this.stripId !== null;
  }

  moveStrip(x: number, y: number) {
    return guard(async () => {
      if (this.stripId) await this.#driver.moveWindow?.(this.stripId, x, y);
    });
  }

  /** For as long as the strip is there. */
  trimStrip(height: number) {
    return guard(async () => {
      if (this.stripId) await this.#driver.trimWindow?.(this.stripId, height);
    });
  }

  activeWindow() {
    return guard(async () => {
      const window = (await this.#driver.activeWindow?.()) ?? null;
      return { window: window?.id === this.stripId ? null : window };
    });
  }

  elements(windowId?: string) {
    return guard(async () => {
      if (this.#driver.listElements) return this.#driver.listElements(windowId);
      throw new DesktopError(
        'DESKTOP_UNAVAILABLE',
        'This platform driver exposes no accessibility tree; work at window level with desktop_screenshot.',
      );
    });
  }

  /** Typing ends with the piece that is under way. */
  close(): void {
    this.#isClosed = true;
    this.#driver.close?.();
  }
}
