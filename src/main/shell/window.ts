import { writeFile } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { IpcReply } from '@halvek/shared/ipc/reply';
import { openExternal } from '../../runtime/openExternal.ts';
import type { Window } from '../../runtime/window.ts';
import { windowControls } from '../../runtime/windowControls.ts';
import { TOLD_LISTS } from '../state/core/domains.ts';
import type { Desktop } from './desktop.ts';
import type { AnswerRequest } from './ipc/registry.ts';
import type { MainWindow } from './mainWindow.ts';
import type { PushQueue } from './pushQueue.ts';

/** For the UI's own documents. */
export const CONTENT_SECURITY_POLICY =
  "default-src 'self'; connect-src 'self' https://*.ui.localhost; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob: https:; " +
  "font-src 'self' data:; media-src 'self' data: blob: mediastream:; object-src 'none'; base-uri 'none'; " +
  "form-action 'none'; frame-ancestors 'none'";

const SIZE = { width: 1560, height: 980 };

/** Only web pages may be handed to the system's browser. */
export const isSafeTopLevelUrl = (url: string): boolean => ['https:', 'http:'].includes(URL.parse(url)?.protocol ?? '');

export interface MainWindowOptions {
  desktop: Desktop;
  mainWindow: MainWindow;
  /** They are made while the window opens. Its requests and events wait for them, so none is missed. Never rejects. */
  services: Promise<{ broadcast: Broadcast; pushes: PushQueue; answer: AnswerRequest }>;
  /** The person has closed the window, or it cannot be brought back. */
  quit: (exitCode?: number) => unknown;
}

/** Opens the main window, and opens it anew when its page or the whole browser has crashed. */
export const createWindow = async (options: MainWindowOptions): Promise<Window> => {
  try {
    return await openWindow(options);
  } catch (error) {
    if (!(await options.desktop.hasCrashed()) || !options.desktop.mayRecover()) throw error;
    console.error('[renderer] the browser has crashed while the window opened');
    return createWindow(options);
  }
};

const openWindow = (options: MainWindowOptions): Promise<Window> => {
  const { desktop, mainWindow, services } = options;
  return desktop.openWindow({
    bounds: SIZE,
    rowwise: ['app:snapshot', 'workspace:open', 'state:patch'],
    toldLists: TOLD_LISTS,
    opened: (window) => {
      mainWindow.last = window;
      listen(window, options);
    },
    answer: async (window, channel, input): Promise<IpcReply | void> => {
      const control = windowControls[channel];
      if (control) return control(window);
      const { pushes, answer } = await services;
      const mark = pushes.mark();
      const reply = await answer(window, channel, input);
      pushes.sendSince(mark);
      return reply;
    },
  });
};

const listen = (window: Window, options: MainWindowOptions) => {
  const { desktop, mainWindow, services, quit } = options;
  window.on('console', (text) => text && console.log(`[renderer] ${text}`));
  window.on('loadFailed', ({ url, description, code }) => {
    console.error(`[renderer] falhou ao carregar ${url}: ${description} (${code})`);
  });
  for (const event of ['loaded', 'returned', 'crashed', 'closed'] as const)
    window.on(event, () => void services.then(() => mainWindow.emit(event)));
  window.on(
    'state',
    ({ maximized }) => void services.then(({ broadcast }) => broadcast('window:state', { maximized })),
  );
  window.on('returned', () => void services.then(({ broadcast }) => broadcast('window:returned', {})));
  window.on('link', (url) => {
    if (!isSafeTopLevelUrl(url)) return;
    openExternal(url).catch((error) => console.error(`[renderer] ${url} did not open:`, error));
  });
  window.on('crashed', () => {
    console.error('[renderer] the page has crashed');
    if (desktop.mayRecover()) void window.reload();
    else quit(1);
  });
  window.on('closed', () => void reopenOrQuit(options));
};

const reopenOrQuit = async (options: MainWindowOptions) => {
  const { desktop, quit } = options;
  if (!(await desktop.hasCrashed())) return quit();
  console.error('[renderer] the browser has crashed');
  if (!desktop.mayRecover()) return quit(1);
  await createWindow(options).catch((error) => {
    console.error('[renderer] the window did not come back:', error);
    quit(1);
  });
};

/** For automation: writes a picture of the window to the path in EVU_SCREENSHOT. True when it did. */
export const maybeCapture = async (window: Window, env: NodeJS.ProcessEnv): Promise<boolean> => {
  if (!env.EVU_SCREENSHOT) return false;
  await wait(Number(env.EVU_SCREENSHOT_DELAY ?? 3000) || 0);
  if (window.closed) return false;
  await writeFile(env.EVU_SCREENSHOT, await window.capture());
  return true;
};
