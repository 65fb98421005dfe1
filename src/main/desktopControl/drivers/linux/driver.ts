/** xdotool where there is an X display; `WaylandTools` where there is none. No shell ever sees an agent's text. */
import { stat } from 'node:fs/promises';
import { PassThrough } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { resolveOnPath } from '../../../common/program.ts';
import { run, type RunOptions, type RunResult } from '../../../common/run.ts';
import {
  type Capability,
  type CountMissing,
  type DesktopDriver,
  DesktopError,
  type InputTarget,
  type MouseButton,
  OtherWindowError,
  type SessionType,
  windowGone,
} from '../../contract.ts';
import { controlsFrom, MAX_DESKTOP_ELEMENTS } from '../../elements.ts';
import { EXITED, type HelperReply, HelperTransport, startHelper } from '../../portal/transport.ts';
import { keyOfAscii, toXdoKey, unknownKey } from './keys.ts';
import { detectSession, shotToolsFor, systemPython } from './session.ts';
import { lacking, unavailable, WaylandTools } from './waylandTools.ts';
import {
  type Ask,
  FOCUS,
  FOR_REAL,
  isElsewhere,
  isSameProgram,
  placesIn,
  programFailed,
  withXdotool,
} from './xdotool.ts';

const ELEMENTS_SCRIPT = fileURLToPath(new URL('./elements.py', import.meta.url));
const LAST_KEY_SCRIPT = fileURLToPath(new URL('./lastKey.py', import.meta.url));
const LETTERS_SCRIPT = fileURLToPath(new URL('./letters.py', import.meta.url));
const TRIM_SCRIPT = fileURLToPath(new URL('./trim.py', import.meta.url));
const UNFOCUSED_SCRIPT = fileURLToPath(new URL('./unfocused.py', import.meta.url));
const WINDOW_SCRIPT = fileURLToPath(new URL('./windowAt.py', import.meta.url));
/** A timer's limit: 25 days. */
const LONGEST_MS = 2 ** 31 - 1;
/** It needs ten for a window that hangs halfway, and answers one question after the other. */
const LIST_MS = 20_000;
const XDO_BUTTON = { left: 1, middle: 2, right: 3 };
const ACTIVATE_MS = 10_000;
const MAX_QUESTIONS = 4;
const MAX_NOTCHES = 50;
const MAX_SEARCHES = 20;
/** How often the pointer is put back that the person moves. */
const MAX_MOVES = 10;
/** So many pixels beside its target, a click still hits the smallest control. */
const NEAR = 4;
/** GNOME draws its lock in no window that others could see. Its name on the bus starts no service where there is no GNOME. */
const GNOME_LOCK = ['--dest=org.gnome.Shell.ScreenShield', '/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver.GetActive'];
/** With the look after each letter, one takes some 15 ms. */
const LETTER_MS = 10;
/** Far more than a piece of text takes on a busy machine: of one that is cut off, nobody knows how much was typed. */
const LETTERS_MS = 30_000;

type Args = (string | number)[];
interface Typed {
  typed?: number;
  isElsewhere?: boolean;
  keys?: string[];
}

const firstLine = (text: string) => text.trim().split('\n')[0]!.trim();
const expectFocus = async (ask: Ask, into: InputTarget) => {
  if (isElsewhere(await ask(...FOCUS), into)) throw new OtherWindowError('Another window is in front.');
};

export class LinuxDesktopDriver implements DesktopDriver {
  readonly typingPiece = 80;
  readonly #env: NodeJS.ProcessEnv;
  readonly #session: SessionType;
  readonly #usesX: boolean;
  /** Only what was found: a program that is installed later works without a restart. */
  readonly #binCache = new Set<string>();
  /** When we last pressed a key. */
  #ownKeyAt = 0;
  readonly #lister: HelperTransport;
  readonly #waylandTools = new WaylandTools({
    has: (program) => this.#has(program),
    inject: (program, args, input) => this.#inject(program, args, input),
  });

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = { ...env, LC_ALL: 'C.UTF-8' }; // the answers of its programs are read
    this.#session = detectSession(env);
    this.#usesX = this.#session === 'x11' || this.#session === 'xwayland';
    this.#lister = new HelperTransport(() => startHelper(this.#env, ELEMENTS_SCRIPT));
  }

  async #has(program: string): Promise<boolean> {
    if (!this.#binCache.has(program) && (await resolveOnPath(program, this.#env.PATH))) this.#binCache.add(program);
    return this.#binCache.has(program);
  }

  #run(program: string, args: Args, options: Partial<RunOptions> = {}): Promise<RunResult> {
    return run(program, args.map(String), { timeoutMs: 15_000, env: this.#env, ...options });
  }

  async #exec(program: string, args: Args, options?: Partial<RunOptions>): Promise<RunResult> {
    const result = await this.#run(program, args, options);
    if (result.ok) return result;
    throw programFailed(program, result);
  }

  /** A program that presses keys or buttons must live to release them. */
  #inject(program: string, args: Args, input = '') {
    return this.#exec(program, args, { input, outlivesApp: true });
  }

  /** What the program prints, or nothing when it fails or is not there. */
  async #ask(program: string, ...args: Args): Promise<string> {
    const { ok, stdout } = await this.#run(program, args);
    return ok ? stdout : '';
  }

  #requireGraphicalSession(): void {
    if (this.#session !== 'unknown') return;
    throw unavailable(
      "No graphical session detected (no DISPLAY and no WAYLAND_DISPLAY — ssh/tty environment?). Desktop control only works inside the user's graphical session; installing tools will not fix this.",
    );
  }

  async #requireXdotool(): Promise<void> {
    this.#requireGraphicalSession();
    if (!this.#usesX) {
      throw unavailable(
        'This operation depends on an X11 display and the session is pure Wayland. Install ydotool/wtype for input, or run the session with XWayland.',
      );
    }
    if (await this.#has('xdotool')) return;
    throw unavailable(
      'xdotool is not installed — it is what injects mouse/keyboard and manages windows on X11. Install it with `sudo apt install xdotool` and try again.',
    );
  }

  /** What acts where there is no X display. */
  get #wayland(): WaylandTools {
    this.#requireGraphicalSession();
    return this.#waylandTools;
  }

  async capabilities() {
    const input = await this.#inputCapability();
    const windows =
      this.#session === 'wayland'
        ? lacking('pure Wayland does not expose window listing/activation to clients; use a session with XWayland')
        : input;
    return { platform: 'linux', sessionType: this.#session, input, screenshot: await this.#shotCapability(), windows };
  }

  async #inputCapability(): Promise<Capability> {
    if (this.#session === 'unknown')
      return lacking('no graphical session detected (no DISPLAY and no WAYLAND_DISPLAY)');
    if (!this.#usesX) return this.#wayland.capability();
    return (await this.#has('xdotool')) ? { available: true, tool: 'xdotool' } : lacking('sudo apt install xdotool');
  }

  async #shotCapability(): Promise<Capability> {
    for (const { program } of shotToolsFor(this.#session)) {
      if (await this.#has(program)) return { available: true, tool: program };
    }
    return lacking(
      this.#session === 'x11'
        ? 'install a capture tool: scrot or imagemagick (silent), spectacle (KDE); gnome-screenshot works but plays a shutter sound'
        : 'no CLI capture tool for this Wayland session (grim on wlroots, spectacle on KDE); the app captures natively',
    );
  }

  /** The size of the root window: `getdisplaygeometry` tells only the first monitor. */
  async screenSize() {
    await this.#requireXdotool();
    const { stdout } = await this.#exec('xdotool', ['search', '--maxdepth', 0, '--name', '', 'getwindowgeometry']);
    const [, width, height] = (/Geometry: (\d+)x(\d+)/.exec(stdout) ?? []).map(Number);
    if (width && height) return { width, height };
    throw new DesktopError('DESKTOP_FAILED', `Unreadable geometry: "${stdout.trim()}".`);
  }

  async moveMouse(x: number, y: number) {
    if (!this.#usesX) return this.#wayland.moveMouse(x, y);
    await this.#requireXdotool();
    await withXdotool(this.#env, async (ask) => {
      await this.#moveTo(ask, x, y);
    });
  }

  /**
   * Gives the window that a click there would reach. Not `--sync`, which waits 15 s for a pointer that is there already.
   * X stops the pointer at the screen's edge, and the person may be moving it.
   */
  async #moveTo(ask: Ask, x: number, y: number): Promise<string> {
    for (let moves = 0; moves < MAX_MOVES; moves++) {
      const [at] = placesIn(await ask(`mousemove -- ${x} ${y}`, 'getmouselocation'));
      if (at?.x === x && at.y === y) return at.window;
    }
    throw new DesktopError('DESKTOP_FAILED', `The pointer did not reach ${x},${y}. Is that point on the screen?`);
  }

  async click(x: number, y: number, button: MouseButton, double: boolean, into?: InputTarget) {
    if (!this.#usesX) return this.#wayland.click(x, y, button, double);
    await this.#requireXdotool();
    const at = `mousemove -- ${x} ${y}`; // with each press and release, as the person's hand may be on the mouse
    const click = [
      `${at} mousedown ${FOR_REAL} ${XDO_BUTTON[button]}`,
      'getmouselocation',
      'sleep 0.012',
      `${at} mouseup ${FOR_REAL} ${XDO_BUTTON[button]}`,
    ];
    await withXdotool(this.#env, async (ask) => {
      const window = await this.#moveTo(ask, x, y);
      const isFree = !into || ((await this.#isUppermost(into, x, y)) && (await this.#moveTo(ask, x, y)) === window);
      if (!isFree) throw new OtherWindowError(`Another window lies above ${x},${y}, so nothing was clicked.`);
      const places = placesIn(await ask(...click, ...(double ? ['sleep 0.06', ...click] : [])));
      if (places.every((place) => Math.hypot(place.x - x, place.y - y) <= NEAR)) return;
      throw new DesktopError(
        'DESKTOP_FAILED',
        `The user moved the mouse during the click, so it may have landed beside ${x},${y}. Look at the screen before you go on.`,
      );
    });
  }

  /** Whether the window `id` lies uppermost there, or a menu of its program, which is none of the manager's windows. */
  async #isUppermost(id: string, x: number, y: number): Promise<boolean> {
    const { stdout } = await this.#exec(systemPython(), ['-I', WINDOW_SCRIPT, x, y, id]);
    const [uppermost, holder] = stdout.trim().split(' ');
    return uppermost === holder || (isSameProgram(uppermost!, id) && !(await this.#clients())?.has(uppermost!));
  }

  /** A text would be tried as the password. */
  async #expectUnlocked(): Promise<void> {
    const [covered, shielded] = await Promise.all([
      this.#ask(systemPython(), '-I', WINDOW_SCRIPT),
      this.#ask('dbus-send', '--session', '--print-reply=literal', ...GNOME_LOCK),
    ]);
    if (!covered && !shielded.includes('true')) return;
    throw new DesktopError(
      'DESKTOP_FAILED',
      'The screen is locked, or covered by a screen saver, so no program can be reached by keys. Move the mouse and try again: a saver without a password then ends, but only the user can unlock the screen.',
    );
  }

  async typedAt(): Promise<number> {
    if (this.#session !== 'x11') return 0; // of Wayland's keys, X knows some
    return Number(await this.#ask(systemPython(), '-I', LAST_KEY_SCRIPT, this.#ownKeyAt));
  }

  async awaitField(into: InputTarget): Promise<CountMissing | null> {
    const window = into && this.#usesX && (await this.#has('xdotool')) ? await this.#identify(into) : null;
    if (!window?.pid) return null;
    const before = await this.#askLister('place', window);
    if (!before?.ok) return null;
    return async (text) => {
      const typed = { text: text.replaceAll('\r\n', '\n'), place: before.place };
      const after = await this.#askLister('missing', { ...typed, ...window });
      return after?.ok && typeof after.missing === 'number' ? after.missing : null;
    };
  }

  async type(text: string, into?: InputTarget) {
    if (!this.#usesX) return this.#wayland.type(text);
    await this.#requireXdotool();
    await this.#expectUnlocked();
    await this.#withoutCapsLock(into, () => this.#typeLetters(Array.from(text.replace(/\r?\n/g, '\r')), into));
  }

  /** The keys go to xdotool's standard input: they may be a password. */
  async #typeLetters(letters: string[], into: InputTarget): Promise<void> {
    let typed = 0;
    try {
      while (typed < letters.length) {
        const { keys, ...done } = await this.#typeAtOnce(letters.slice(typed).join(''), into);
        typed += done.typed ?? 0;
        if (done.isElsewhere) throw new OtherWindowError('Another window has come to the front.');
        if (!keys && !done.typed) {
          throw new DesktopError('DESKTOP_FAILED', 'The user holds down Ctrl, Alt or Shift. Try again later.');
        }
        if (!keys) continue;
        await withXdotool(this.#env, async (ask) => {
          let answer = await ask(...FOCUS);
          for (const key of keys) {
            if (isElsewhere(answer, into)) throw new OtherWindowError('Another window has come to the front.');
            answer = await ask(`key ${FOR_REAL} --delay ${LETTER_MS} ${key}`, ...FOCUS);
            this.#ownKeyAt = Date.now();
            typed++;
          }
        });
      }
    } catch (error) {
      if (error instanceof DesktopError) error.typed = typed;
      throw error;
    }
  }

  /** As many letters as the keyboard has room for. Where a library is missing it gives their keys, for xdotool to press. */
  async #typeAtOnce(text: string, into: InputTarget): Promise<Typed> {
    const window = Number(into ?? (await this.activeWindow())?.id ?? 0);
    const input = JSON.stringify({ text, window, into: into === undefined ? null : Number(into) });
    const options = { input, outlivesApp: true, timeoutMs: LETTERS_MS };
    this.#ownKeyAt = Date.now() + LETTERS_MS; // another agent that looks meanwhile would take our letters for the person's
    const result = await this.#run(systemPython(), ['-I', LETTERS_SCRIPT], options);
    this.#ownKeyAt = Date.now();
    if (result.ok) return JSON.parse(result.stdout);
    if (result.ended !== 'notStarted') throw programFailed('Typing', result);
    if (/^[ -~\r\t]*$/.test(text)) return { keys: Array.from(text, keyOfAscii) };
    throw unavailable(
      'Letters beyond a to z need python3. Install it with `sudo apt install python3` and try again. Nothing was typed.',
    );
  }

  /**
   * Caps Lock would turn the case of each letter round. xdotool's --clearmodifiers leaves it off for the person, and
   * presses a mouse button that they held when the typing began, though they may have released it since.
   */
  async #withoutCapsLock<T>(into: InputTarget, typing: () => Promise<T>): Promise<T> {
    const isOn = async () => /Caps Lock:\s+on/.test(await this.#ask('xset', 'q'));
    if (!(await isOn())) return typing();
    await withXdotool(this.#env, (ask) => expectFocus(ask, into)); // the person may be typing capitals elsewhere
    const turn = async () => {
      await this.#inject('xdotool', ['key', 'Caps_Lock']);
      this.#ownKeyAt = Date.now();
    };
    await turn();
    if (await isOn()) {
      throw new DesktopError('DESKTOP_FAILED', 'Caps Lock is on and could not be turned off, so nothing was typed.');
    }
    return typing().finally(turn);
  }

  async press(combo: string, into?: InputTarget) {
    if (!this.#usesX) return this.#wayland.press(combo);
    await this.#requireXdotool();
    await this.#expectUnlocked();
    const key = toXdoKey(combo);
    const complaints = await this.#withoutCapsLock(into, () =>
      withXdotool(this.#env, async (ask) => {
        await expectFocus(ask, into);
        await ask(`key ${FOR_REAL} --clearmodifiers -- ${key}`);
        this.#ownKeyAt = Date.now();
      }),
    );
    if (complaints.includes('No such key name')) throw unknownKey(combo);
  }

  async scroll(dx: number, dy: number) {
    if (!this.#usesX) return this.#wayland.scroll(dx, dy);
    await this.#requireXdotool();
    const turn = async (amount: number, button: number) => {
      const notches = Math.min(MAX_NOTCHES, Math.trunc(Math.abs(amount)));
      if (notches > 0) await this.#inject('xdotool', ['click', '--repeat', notches, '--delay', 15, button]);
    };
    await turn(dy, dy < 0 ? 4 : 5);
    await turn(dx, dx < 0 ? 6 : 7);
  }

  async screenshot(pathPng: string) {
    this.#requireGraphicalSession();
    const failures: string[] = [];
    for (const { program, args } of shotToolsFor(this.#session)) {
      if (!(await this.#has(program))) continue;
      try {
        await this.#exec(program, [...args, pathPng]);
        if ((await stat(pathPng)).size > 0) return;
        failures.push(`${program}: wrote an empty file`);
      } catch (error) {
        failures.push(`${program}: ${firstLine((error as Error).message)}`);
      }
    }
    if (failures.length > 0) {
      throw unavailable(
        `No screenshot tool worked (${failures.join('; ')}). Install/repair one of them and try again.`,
      );
    }
    throw unavailable(
      this.#session === 'x11'
        ? 'No screenshot tool installed. Install one: `sudo apt install scrot` (or imagemagick), spectacle on KDE.'
        : 'No CLI screenshot tool for this Wayland session (grim on wlroots, spectacle on KDE; X11 tools capture black and gnome-screenshot is not used because of its shutter sound).',
    );
  }

  async #titleOf(id: string) {
    return (await this.#ask('xdotool', 'getwindowname', id)).trim();
  }

  /**
   * The windows of programs, by the window manager's own list: some managers draw dozens of others. Null where there is
   * no list, or no xprop to read it.
   */
  async #clients(): Promise<Set<string> | null> {
    const list = /window id # (.*)/.exec(await this.#ask('xprop', '-root', '_NET_CLIENT_LIST'));
    return list && new Set(list[1]!.match(/0x\w+/g)?.map((id) => String(Number(id))));
  }

  /** The process tells a window from others with its title. Not every program sets it. */
  async #identify(id: string): Promise<{ title: string; pid: number | null }> {
    const { ok, stdout } = await this.#run('xdotool', ['getwindowname', id, 'getwindowpid', id]);
    const pid = ok ? /(\d+)\n$/.exec(stdout) : null;
    return { title: stdout.slice(0, pid?.index).trim(), pid: pid && Number(pid[1]) };
  }

  /** Any window that closes meanwhile, were it a tooltip, ends the search with an error of X. */
  async #searchWindows(): Promise<string[]> {
    for (let tries = 1; ; tries++) {
      // The empty pattern would also find every piece of the window manager's decorations.
      const { stdout, stderr } = await this.#run('xdotool', ['search', '--onlyvisible', '--name', '.']);
      if (!stderr.includes('X Error')) return stdout.match(/^\d+$/gm) ?? [];
      if (tries === MAX_SEARCHES) {
        throw new DesktopError(
          'DESKTOP_FAILED',
          'Windows keep opening and closing, so they could not be listed. Try again.',
        );
      }
    }
  }

  async listWindows() {
    await this.#requireXdotool();
    // The manager also knows those that are minimised, and its order stays when another window comes to the front.
    const ids = [...((await this.#clients()) ?? (await this.#searchWindows()))];
    if (ids.length === 0) return [];
    let titles = (await this.#ask('xdotool', ...ids.flatMap((id) => ['getwindowname', id]))).split('\n').slice(0, -1);
    // A window has just closed, or a title has several lines.
    if (titles.length !== ids.length) titles = await Promise.all(ids.map((id) => this.#titleOf(id)));
    return ids.map((id, at) => ({ id, title: titles[at]!.trim() })).filter(({ title }) => title);
  }

  async activeWindow() {
    await this.#requireXdotool();
    // In one go, which only the geometry tells with the window's id.
    const facts = ['getactivewindow', 'getwindowname', '%1', 'getwindowgeometry', '--shell', '%1'];
    const found = /^([^]*)\nWINDOW=(\d+)\n/.exec(await this.#ask('xdotool', ...facts));
    return found && { id: found[2]!, title: found[1]!.trim() };
  }

  async activateWindow(id: string, pauseMs = 0) {
    const turn = ['windowactivate', id]; // with --sync it waits 15 s where the window's question comes
    let asked: RunResult | undefined;
    if (pauseMs > 0 && this.#session === 'x11') {
      // One program looks and turns: between two, the person's next letters would get into the window.
      asked = await this.#run(systemPython(), ['-I', LAST_KEY_SCRIPT, this.#ownKeyAt, pauseMs, 'xdotool', ...turn]);
      if (asked.stdout) throw new DesktopError('PERSON_TYPES', 'The user is typing.');
    }
    if (!asked?.ok) asked = await this.#run('xdotool', turn);
    if (asked.stderr.includes('BadWindow')) throw windowGone(id);
    if (!asked.ok) throw programFailed('xdotool', asked);
    const end = Date.now() + ACTIVATE_MS;
    for (; ; await wait(20)) {
      const front = (await this.activeWindow())?.id ?? '';
      if (front === id) return;
      const problem = (await this.#isQuestionOf(id, front))
        ? `The window ${front} has come to the front, as it waits for an answer: see to that first.`
        : Date.now() > end && 'The window did not come to the front.';
      if (problem) throw new DesktopError('DESKTOP_FAILED', problem);
    }
  }

  /** Such a one gets the keyboard in place of its owner, which may be a question, too: "Save as", then "Replace?". */
  async #isQuestionOf(id: string, other: string, depth = 1): Promise<boolean> {
    const facts = other && (await this.#ask('xprop', '-id', other, 'WM_TRANSIENT_FOR', '_NET_WM_STATE'));
    const owner = /window id # (\w+)/.exec(facts)?.[1];
    if (!owner || !facts.includes('_STATE_MODAL')) return false;
    return Number(owner) === Number(id) || (depth < MAX_QUESTIONS && this.#isQuestionOf(id, owner, depth + 1));
  }

  async openUnfocused(width: number, height: number, open: () => Promise<void>) {
    const input = new PassThrough();
    const ready = Promise.withResolvers<void>();
    const watching = this.#run(systemPython(), ['-I', UNFOCUSED_SCRIPT, width, height], {
      input,
      onOutput: () => ready.resolve(),
    });
    await Promise.race([ready.promise, watching]); // without python3 or X it has ended by now
    await open().finally(() => input.end());
    return /^\d+$/m.exec((await watching).stdout)?.[0] ?? null;
  }

  async moveWindow(id: string, x: number, y: number) {
    await this.#exec('xdotool', ['windowmove', '--sync', id, x, y]);
  }

  async trimWindow(id: string, height: number) {
    await this.#exec(systemPython(), ['-I', TRIM_SCRIPT, id, height], { timeoutMs: LONGEST_MS });
  }

  async #askLister(op: string, args: object): Promise<HelperReply | null> {
    const end = wait(LIST_MS, null, { ref: false });
    const ask = () => Promise.race([this.#lister.request(op, args), end]);
    let reply = await ask();
    if (reply === EXITED) reply = await ask(); // it ends with the programs that it has looked into: maybe just now
    if (!reply) this.#lister.close(); // the next look gets another
    return reply;
  }

  async listElements(windowId?: string) {
    this.#requireGraphicalSession();
    let window: { title: string; pid: number | null } = { title: '', pid: null };
    if (this.#usesX && (await this.#has('xdotool'))) {
      const id = windowId ?? (await this.activeWindow())?.id;
      if (id) window = await this.#identify(id);
    }
    if (!window.title && this.#session !== 'x11') {
      throw unavailable(
        'A Wayland window does not tell where on the screen its controls are. Take a screenshot and click by coordinates.',
      );
    }
    const reply = await this.#askLister('list', { ...window, limit: MAX_DESKTOP_ELEMENTS });
    if (reply?.ok) return controlsFrom(reply);
    if (reply?.code === 'unavailable') {
      throw unavailable(
        'Accessibility elements need AT-SPI via python3-gi (`sudo apt install python3-gi gir1.2-atspi-2.0`) and the accessibility bus enabled. Work at window level with desktop_screenshot meanwhile.',
      );
    }
    const reason = firstLine(reply?.message ?? 'no answer').slice(0, 200);
    throw new DesktopError(
      'DESKTOP_FAILED',
      reply?.code === 'refused' ? reason : `AT-SPI enumeration failed: ${reason}.`,
    );
  }

  close() {
    this.#lister.close();
  }
}
