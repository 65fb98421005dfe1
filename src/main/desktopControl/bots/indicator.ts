/** The strip above all windows, which says who controls the computer. The page draws it; its states are here. */
import { setTimeout as wait } from 'node:timers/promises';
import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import type { Display, Window } from '../../../runtime/window.ts';
import type { DesktopWindow } from '../contract.ts';
import type { DesktopControlService } from '../service.ts';

const SIZE = { width: 380, height: 56 };
/** What stays of the browser's title bar, to move the strip by. The rest shows an address that tells people nothing. */
const GRIP = 9;
const OWN_TITLE = 'Halvek Evu';
/** Between it and the end of the screen. */
const MARGIN = 12;
const IDLE_MS = 30_000;
/** A page that hangs does not hold the action back for longer. */
const OPEN_MS = 8000;
const LOOK_MS = 1000;

const primaryOf = (displays: Display[]): Display => displays.find(({ primary }) => primary) ?? displays[0]!;

/** For one logical pixel of the display. On macOS, the mouse counts in logical pixels too. */
const pixelsOf = ({ scale }: Display): number => (process.platform === 'darwin' ? 1 : scale);

type StripWindow = Pick<Window, 'hasStrip' | 'openStrip' | 'closeStrip' | 'stripBounds' | 'moveStrip' | 'displays'>;

interface HudOptions {
  getWindow: () => StripWindow | null;
  draw: (strip: DesktopStrip) => void;
  service: DesktopControlService;
}

/** Shows the run that acted last. */
export class DesktopControlHud {
  readonly #options: HudOptions;
  #signal: AbortSignal | undefined;
  #drawn: DesktopStrip | undefined;
  #idle: NodeJS.Timeout | undefined;
  #running = 0;
  #opening: Promise<boolean> | undefined;

  constructor(options: HudOptions) {
    this.#options = options;
    options.service.makeWay = (x, y) => this.#makeWay(x, y).catch(() => {}); // it went with its page
  }

  /** The strip is there before the work begins, and stays while it runs. */
  async during<T>(strip: DesktopStrip, signal: AbortSignal, work: (keptFocus: boolean) => Promise<T>): Promise<T> {
    clearTimeout(this.#idle);
    this.#running++;
    try {
      this.#follow(signal);
      this.#draw(strip);
      this.#opening ??= Promise.race([this.#open(), wait(OPEN_MS, true, { ref: false })])
        .catch(() => true) // a strip that cannot open does not fail the action
        .finally(() => (this.#opening = undefined));
      const keptFocus = await this.#opening;
      if (this.#signal?.aborted !== false) this.hide(); // stopped while it opened
      return await work(keptFocus);
    } finally {
      if (this.#drawn === strip) this.update({ ...strip, ok: false }, signal); // it was refused, and nobody has said so
      if (--this.#running === 0) this.#idle = setTimeout(this.hide, IDLE_MS).unref();
    }
  }

  /** What the action has come to, if its run is still the one shown. */
  update(strip: DesktopStrip, signal: AbortSignal): void {
    if (signal === this.#signal) this.#draw(strip);
  }

  #draw(strip: DesktopStrip): void {
    this.#drawn = strip;
    this.#options.draw(strip);
  }

  readonly hide = (): void => {
    clearTimeout(this.#idle);
    this.#follow(undefined);
    this.#options
      .getWindow()
      ?.closeStrip()
      .catch(() => {}); // it went with its page
  };

  #follow(signal: AbortSignal | undefined): void {
    this.#signal?.removeEventListener('abort', this.hide);
    this.#signal = signal;
    signal?.addEventListener('abort', this.hide);
  }

  /** To the other end of the screen. */
  async #makeWay(x: number, y: number): Promise<void> {
    const window = this.#options.getWindow();
    const strip = await Promise.race([window?.stripBounds(), wait(LOOK_MS, null, { ref: false })]);
    if (!window || !strip) return;
    const display = primaryOf(await window.displays());
    const { workArea } = display;
    const pixels = pixelsOf(display);
    const [left, top] = [x / pixels - strip.x, y / pixels - strip.y];
    if (left < 0 || top < 0 || left >= strip.width || top >= strip.height) return;
    const isAbove = strip.y + strip.height / 2 < workArea.y + workArea.height / 2;
    const end = isAbove ? workArea.y + workArea.height - strip.height - MARGIN : workArea.y + MARGIN;
    await this.#place(window, strip.x, end, pixels);
  }

  /** In logical pixels. */
  async #place(window: StripWindow, x: number, y: number, pixels: number): Promise<void> {
    if (await window.moveStrip({ x, y })) return;
    await this.#options.service.moveStrip(Math.round(x * pixels), Math.round(y * pixels));
  }

  /** False when the strip took the keyboard, as it does where the desktop can't be told otherwise, and kept it. */
  async #open(): Promise<boolean> {
    const { getWindow, service } = this.#options;
    const window = getWindow();
    if (!window || (await window.hasStrip())) return true;
    const [before, focused, displays] = await Promise.all([
      service.windows(Infinity),
      service.activeWindow(),
      window.displays(),
    ]);
    const display = primaryOf(displays);
    const { x, y, width } = display.workArea;
    const pixels = pixelsOf(display);
    const open = () => window.openStrip(SIZE);
    const isQuiet = await service.openStrip(Math.round(SIZE.width * pixels), Math.round(SIZE.height * pixels), open);
    if (!isQuiet && before.ok && focused.ok) {
      const known = new Set(before.windows.map(({ id }) => id));
      if (focused.window) known.add(focused.window.id);
      service.stripId = await this.#newWindow(known);
    }
    const bounds = await window.stripBounds();
    if (bounds) void service.trimStrip(Math.round((bounds.height - SIZE.height - GRIP) * pixels));
    await this.#place(window, Math.round(x + (width - SIZE.width) / 2), y + MARGIN, pixels);
    if (!before.ok || !focused.ok) return false;
    if (!service.stripId) return true;
    const now = await service.activeWindow();
    if (now.ok && now.window) return true; // the person has turned to a window meanwhile, or never left theirs
    return focused.window ? (await service.activateWindow(focused.window.id)).ok : isQuiet;
  }

  /** One with the main window's title: the new one that gets the focus, or any new one. The person may open others. */
  async #newWindow(known: Set<string>): Promise<string | null> {
    const { service } = this.#options;
    const isStrip = ({ id, title }: DesktopWindow) => !known.has(id) && title.includes(OWN_TITLE);
    for (let tries = 0; tries < 15; tries++) {
      const active = await service.activeWindow();
      if (active.ok && active.window && isStrip(active.window)) return active.window.id;
      await wait(50);
    }
    const after = await service.windows(Infinity);
    return (after.ok && after.windows.find(isStrip)?.id) || null;
  }
}
