/** On Wayland no program may send input or read the screen by itself: it asks the desktop, through its portal. */
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { countOf, listOf, textOf } from '../../common/jsonFields.ts';
import { DesktopError, type MouseButton } from '../contract.ts';
import { toPortalKeys } from './keys.ts';
import { fileTokenStore, type PortalTokenStore } from './tokenStore.ts';
import { HelperTransport, type HelperReply, startHelper } from './transport.ts';

/** A shared monitor, in the desktop's logical coordinates. */
export interface PortalStream {
  node: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PortalAvailability {
  /** Input can go through the portal. */
  ok: boolean;
  why?: string;
  screenshot: boolean;
  frame: boolean;
}

const FRAME_TIMEOUT_MS = 8000;
/** Keyboard and pointer. */
const DEVICES_NEEDED = 3;
const EVDEV_BUTTON = { left: 272, right: 273, middle: 274 };
const MAX_WHEEL_STEPS = 50;

const DEFAULTS = { startTimeoutMs: 45_000, denyCooldownMs: 120_000, screenshotTimeoutMs: 30_000, now: Date.now };

const failed = (message: string) => new DesktopError('DESKTOP_FAILED', message);
const reasonOf = (reply: HelperReply) => textOf(reply.message) ?? 'unknown error';
const permissionPending = () =>
  new DesktopError(
    'DESKTOP_PERMISSION_PENDING',
    'The desktop is showing a "Remote Desktop" permission dialog on the user\'s screen and nobody has answered it yet. Ask the user to choose the screen(s), turn on "Allow Remote Interaction" and click Share — it is asked ONCE and remembered across restarts — then retry. Nothing was clicked or typed.',
  );
const permissionDenied = () =>
  new DesktopError(
    'DESKTOP_PERMISSION',
    'The user declined remote control of the desktop in the "Remote Desktop" dialog, so nothing was clicked or typed. Ask the user whether to allow it before retrying (the dialog will be shown again on the next action after a short pause).',
  );
const interactionLeftOff = () =>
  new DesktopError(
    'DESKTOP_PERMISSION',
    'The screen was shared but "Allow Remote Interaction" was left off, so the desktop does not let Halvek Evu use the mouse and keyboard. Nothing was clicked or typed. Ask the user to turn that switch ON in the "Remote Desktop" dialog (shown again on the next action after a short pause) — it is asked once and remembered.',
  );
const screenshotPending = () =>
  new DesktopError(
    'DESKTOP_PERMISSION_PENDING',
    'The desktop has not answered the screenshot request — it is probably asking the user whether Halvek Evu may take screenshots. Ask the user to allow it (asked once, remembered), then retry.',
  );
const screenshotDenied = () =>
  new DesktopError(
    'DESKTOP_PERMISSION',
    'The desktop refused Halvek Evu permission to take screenshots. Allow it when the system asks (or in Settings → Apps → Halvek Evu → Screenshots) and retry.',
  );

/** Waits no longer than that. The work itself goes on. */
const bounded = <T>(work: Promise<T>, ms: number, onTimeout: () => Error) =>
  new Promise<T>((resolve, reject) => {
    const timer = setTimeout(() => reject(onTimeout()), ms).unref();
    void work.then(resolve, reject).finally(() => clearTimeout(timer));
  });

const streamAt = (streams: PortalStream[], x: number, y: number) =>
  streams.find((it) => x >= it.x && x < it.x + it.width && y >= it.y && y < it.y + it.height);

const portalInputAvailable = (hello: HelperReply): PortalAvailability => {
  if (!hello.ok)
    return { ok: false, why: hello.message ?? 'portal helper unavailable', screenshot: false, frame: false };
  const screenshot = countOf(hello.screenshot) >= 1;
  const version = countOf(hello.remoteDesktop);
  if (version < 2 || countOf(hello.screenCast) < 1) {
    const why = `RemoteDesktop portal v${version} cannot persist a grant (needs v2)`;
    return { ok: false, why, screenshot, frame: false };
  }
  const frame = hello.frame === true;
  return hello.xkb ? { ok: true, screenshot, frame } : { ok: false, why: 'libxkbcommon is missing', screenshot, frame };
};

export class WaylandPortal {
  readonly #transport: HelperTransport;
  readonly #tokens: PortalTokenStore;
  readonly #options: typeof DEFAULTS;
  #availability: Promise<PortalAvailability> | null = null;
  #streams: PortalStream[] | null = null;
  #starting: Promise<PortalStream[]> | null = null;
  #deniedAt: number | null = null;
  #shooting: Promise<Buffer> | null = null;

  constructor(transport: HelperTransport, tokens: PortalTokenStore, options: Partial<typeof DEFAULTS> = {}) {
    this.#transport = transport;
    this.#tokens = tokens;
    this.#options = { ...DEFAULTS, ...options };
    // What is in flight at the helper's end fails, and forgets itself.
    transport.onEvent((event) => {
      if (event === 'closed' || event === 'exit') this.#streams = null;
    });
  }

  available(): Promise<PortalAvailability> {
    return (this.#availability ??= this.#transport.request('hello').then(portalInputAvailable));
  }

  /** Waits for the person's answer to the dialog and does nothing else, so that the caller can still think again. */
  async ready(): Promise<void> {
    await this.#ensureSession();
  }

  async moveMouse(x: number, y: number): Promise<void> {
    await this.#send('motion', await this.#placeOf(x, y));
  }

  async #placeOf(x: number, y: number) {
    const streams = await this.#ensureSession();
    const stream = streamAt(streams, x, y);
    if (!stream) {
      const screens = streams.map((it) => `${it.width}x${it.height}+${it.x}+${it.y}`).join(', ');
      throw failed(`${x},${y} is outside the shared screen(s) (${screens}). Nothing was moved.`);
    }
    return { node: stream.node, x: x - stream.x, y: y - stream.y };
  }

  async click(x: number, y: number, button: MouseButton, double = false): Promise<void> {
    const place = await this.#placeOf(x, y);
    for (const state of double ? [1, 0, 1, 0] : [1, 0])
      await this.#send('button', { ...place, button: EVDEV_BUTTON[button], state });
  }

  async type(text: string): Promise<void> {
    await this.#ensureSession();
    await this.#send('type', { text });
  }

  async press(combo: string): Promise<void> {
    const names = toPortalKeys(combo); // a bad one raises no dialog
    await this.#ensureSession();
    await this.#send('keys', { names });
  }

  async scroll(dx: number, dy: number): Promise<void> {
    await this.#ensureSession();
    for (const [axis, notches] of [dy, dx].entries()) {
      const steps = Math.max(-MAX_WHEEL_STEPS, Math.min(MAX_WHEEL_STEPS, Math.trunc(notches)));
      if (steps) await this.#send('axis', { axis, steps });
    }
  }

  /** Callers share the request in flight: of two at once, a desktop may leave one unanswered for ever. */
  async screenshot(pathPng: string): Promise<void> {
    this.#shooting ??= this.#shoot().finally(() => (this.#shooting = null));
    const picture = await bounded(this.#shooting, this.#options.screenshotTimeoutMs, screenshotPending);
    await mkdir(dirname(pathPng), { recursive: true });
    await writeFile(pathPng, picture, { mode: 0o600 });
  }

  /** A picture from the session's stream, without flash or shutter sound: of the monitor that holds `prefer`. */
  async frame(pathPng: string, prefer = { x: 0, y: 0 }): Promise<PortalStream> {
    await mkdir(dirname(pathPng), { recursive: true });
    for (let attempt = 1; ; attempt++) {
      const streams = await this.#ensureSession();
      const stream = streamAt(streams, prefer.x, prefer.y) ?? streamAt(streams, 0, 0) ?? streams[0]!;
      const reply = await bounded(
        this.#transport.request('frame', { node: stream.node, path: pathPng, timeoutMs: FRAME_TIMEOUT_MS }),
        FRAME_TIMEOUT_MS + 2000,
        () => failed('The screen stream did not deliver a frame in time. Retry the screenshot.'),
      );
      if (reply.ok) {
        const file = await stat(pathPng).catch(() => null);
        if (!file?.size) throw failed('The screen stream wrote no image. Retry the screenshot.');
        return { ...stream };
      }
      if (reply.code === 'no-session') this.#streams = null;
      if (reply.code !== 'no-session' || attempt > 1) throw failed(`Silent screen capture failed: ${reasonOf(reply)}.`);
    }
  }

  sharedScreens(): PortalStream[] | null {
    return structuredClone(this.#streams);
  }

  close(): void {
    this.#transport.close();
  }

  /** The portal saves among the person's pictures. The file never stays there, even when nobody waits for it. */
  async #shoot(): Promise<Buffer> {
    const reply = await this.#transport.request('screenshot');
    if (!reply.ok && reply.code === 'denied') throw screenshotDenied();
    const uri = reply.ok && textOf(reply.uri);
    if (!uri) throw failed(`The Screenshot portal failed: ${reasonOf(reply)}.`);
    const file = fileURLToPath(uri);
    return readFile(file).finally(() => rm(file).catch(() => {}));
  }

  /** A caller that gives up leaves the dialog open: the next one joins it, and a late answer serves the next action. */
  async #ensureSession(): Promise<PortalStream[]> {
    if (this.#streams) return this.#streams;
    const { now, denyCooldownMs, startTimeoutMs } = this.#options;
    if (this.#deniedAt !== null && now() - this.#deniedAt < denyCooldownMs) throw permissionDenied();
    this.#starting ??= this.#start().finally(() => (this.#starting = null));
    return bounded(this.#starting, startTimeoutMs, permissionPending);
  }

  async #start(): Promise<PortalStream[]> {
    const reply = await this.#transport.request('start', { restoreToken: await this.#tokens.load() });
    if (!reply.ok && reply.code !== 'denied') throw failed(`The Remote Desktop portal failed: ${reasonOf(reply)}.`);
    const granted = reply.ok && (countOf(reply.devices) & DEVICES_NEEDED) === DEVICES_NEEDED;
    this.#deniedAt = granted ? null : this.#options.now();
    // Without the file the person is only asked again.
    await this.#tokens.save((granted && textOf(reply.restoreToken)) || null).catch(() => {});
    if (!reply.ok) throw permissionDenied();
    if (!granted) {
      await this.#transport.request('close');
      throw interactionLeftOff();
    }
    const streams = listOf(reply.streams) as unknown as PortalStream[];
    if (streams.length === 0) {
      throw failed(
        'The Remote Desktop portal granted no screen, so the pointer has nowhere to move. Retry and select a screen in the dialog.',
      );
    }
    return (this.#streams = streams);
  }

  async #send(op: string, args: object): Promise<void> {
    const reply = await this.#transport.request(op, args);
    if (reply.ok) return;
    if (reply.code !== 'no-session') throw failed(`Remote Desktop ${op} failed: ${reasonOf(reply)}.`);
    this.#streams = null;
    throw failed('The Remote Desktop session ended before the action was sent. Retry the action.');
  }
}

/** Starts nothing before its first use. */
export const openPortal = (dataFolder: string, env: NodeJS.ProcessEnv): WaylandPortal =>
  new WaylandPortal(
    new HelperTransport(() => startHelper(env)),
    fileTokenStore(join(dataFolder, 'desktop-portal.json')),
  );
