/**
 * Live pictures of a screen or a window. A browser grants one source for each of its starts without asking, so each
 * capture has a headless one of its own: no picker, no window, the focus untouched. It costs about 2 s and 430 MB.
 */
import { rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { Connection, type Session } from './connection.ts';
import { findBrowser } from './findBrowser.ts';
import { encodeJpeg, type Jpeg, type JpegOptions } from './jpeg.ts';
import { makeScratchFolder } from './scratchFolder.ts';

export type CaptureSource =
  /** `number` counts from 1, and is given only where there are several. */
  | { kind: 'screen'; number?: number | undefined }
  /** `id` is the system's own number of the window, in decimal. */
  | { kind: 'window'; id: string; title: string };

export interface DisplayCapture {
  /** The latest frame; null once the source or the browser has gone. */
  grab(options: JpegOptions): Promise<Jpeg | null>;
  /** Settles when the process and its profile are gone. */
  close(): Promise<void>;
}

/** A title that matches no window is never answered. */
const OPEN_TIMEOUT_MS = 30_000;
const FIRST_FRAME_TIMEOUT_MS = 8000;
const FRAME_TIMEOUT_MS = 5000;
const CLOSE_TIMEOUT_MS = 2000;

export const isWaylandCapture = (env: NodeJS.ProcessEnv): boolean =>
  env.EVU_FORCE_X11 !== '1' && Boolean(env.WAYLAND_DISPLAY) && env.XDG_SESSION_TYPE !== 'x11';

/** Runs in the page, and keeps the latest frame alone. Its result is the browser's name for what it captures. */
const startScript = (surface: string) => `(async () => {
  const stream = await navigator.mediaDevices.getDisplayMedia({ video: { displaySurface: '${surface}' }, audio: false });
  const [track] = stream.getVideoTracks();
  const reader = new MediaStreamTrackProcessor({ track }).readable.getReader();
  const next = async () => {
    const { value } = await reader.read().catch(() => ({}));
    globalThis.latest?.close();
    return (globalThis.latest = value);
  };
  const late = new Promise((resolve) => setTimeout(resolve, ${FIRST_FRAME_TIMEOUT_MS}));
  if (!(await Promise.race([next(), late]))) {
    throw new Error('no frames from the capture stream within ${FIRST_FRAME_TIMEOUT_MS}ms');
  }
  globalThis.track = track;
  void (async () => { while (await next()); })();
  return track.label;
})()`;

const selection = (source: CaptureSource): string => {
  if (source.kind === 'window') return `--auto-select-window-capture-source-by-title=${source.title}`;
  return source.number
    ? `--auto-select-desktop-capture-source=Screen ${source.number}` // the browser's own name for it, in English
    : '--auto-select-screen-capture-source';
};

const openPage = async (connection: Connection, file: string): Promise<Session> => {
  const { targetId } = await connection.browser.send('Target.createTarget', { url: 'about:blank' });
  const page = await connection.attach(targetId);
  await page.send('Page.navigate', { url: pathToFileURL(file).href }); // a local file counts as a secure place
  return page;
};

/** Fails with the reason when the source is not there or not granted. `abort` ends it at any time. */
export const openDisplayCapture = async (source: CaptureSource, abort?: AbortSignal): Promise<DisplayCapture> => {
  const browser = findBrowser();
  if (!browser) throw new Error('No browser found');
  const folder = await makeScratchFolder('evu-capture-');
  const switches = [
    `--user-data-dir=${folder}`,
    '--headless',
    '--screen-info={3840x2160}', // else frames are 800 pixels wide
    '--lang=en-US',
    '--no-startup-window',
    '--no-first-run',
    '--disable-background-networking',
    '--disable-component-update',
    selection(source),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  const connection = new Connection(browser, switches, { ...process.env, LANGUAGE: 'en_US' });
  const gone = connection.ended
    .then(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }))
    .catch((error: unknown) => console.warn(`[capture] ${folder} stays:`, error));
  const close = () => {
    connection.browser.send('Browser.close').catch(() => {}); // it may end before it answers
    setTimeout(() => connection.kill(), CLOSE_TIMEOUT_MS).unref();
    return gone;
  };
  /** A browser that is too slow is ended. */
  const within = async <T>(ms: number, work: () => Promise<T>): Promise<T> => {
    const late = Promise.withResolvers<never>();
    const timer = setTimeout(() => {
      late.reject(new Error(`the capture timed out after ${ms}ms`));
      void close();
    }, ms);
    try {
      return await Promise.race([work(), late.promise]);
    } finally {
      clearTimeout(timer);
    }
  };
  abort?.addEventListener('abort', () => void close());

  try {
    const page = await within(OPEN_TIMEOUT_MS, async () => {
      abort?.throwIfAborted();
      const file = path.join(folder, 'capture.html');
      await writeFile(file, '<!doctype html>');
      const opened = await openPage(connection, file);
      const label: string = await opened.evaluate(startScript(source.kind === 'screen' ? 'monitor' : 'window'));
      // A title matches any window whose own contains it.
      if (source.kind === 'window' && label !== `window:${source.id}:0`)
        throw new Error('another window has its title');
      return opened;
    });
    const frame = `track.readyState === 'live' && latest`;
    return {
      grab: (options) => within(FRAME_TIMEOUT_MS, () => encodeJpeg(page, frame, options)).catch(() => null),
      close,
    };
  } catch (error) {
    await close();
    throw error;
  }
};
