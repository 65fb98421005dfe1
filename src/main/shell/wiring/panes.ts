import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { ignoreGone } from '../../../runtime/commandError.ts';
import { browserHandlers } from '../../browser/handlers.ts';
import { BrowserPaneService } from '../../browser/service.ts';
import { HalvekPaneService, MaestroPaneService } from '../../panes/echo.ts';
import { MockPaneService } from '../../panes/mock/mock.ts';
import { PaneRouter } from '../../panes/router.ts';
import { PtyPaneService } from '../../panes/terminal.ts';
import type { AppState } from '../../state/index.ts';
import type { Listen } from '../broadcast.ts';
import type { Desktop } from '../desktop.ts';
import type { MainWindow } from '../mainWindow.ts';
import { OutputBrake } from '../outputBrake.ts';
import { PushQueue } from '../pushQueue.ts';
import type { createPaneHooks } from './paneHooks.ts';

interface PanesOptions {
  /** Made right after the panes, and before any of them is opened. */
  state: () => AppState;
  hooks: ReturnType<typeof createPaneHooks>;
  folder: string;
  desktop: Desktop | undefined;
  mainWindow: MainWindow;
  broadcast: Broadcast;
  listen: Listen;
}

/** Every kind of pane behind one router, and the way of all pushes to the window, which brakes their output. */
export const wirePanes = ({ state, hooks, folder, desktop, mainWindow, broadcast, listen }: PanesOptions) => {
  const sink = (event: PaneEvent) => state().panes.onPaneEvent(event);
  const terminal = new PtyPaneService(sink, {
    onSession: (...session) => state().restart.stampPaneSession(...session),
    mcpConfig: hooks.paneMcpConfig,
    extraEnv: hooks.paneExtraEnv,
    evuHarness: hooks.evuHarness,
    evuCredentials: hooks.evuCredentials,
    fileStores: [`${folder}/attachments`, `${folder}/board-attachments`],
  });
  const maestro = new MaestroPaneService(sink);
  const halvek = new HalvekPaneService(sink);
  const browser = new BrowserPaneService(sink, () => mainWindow.last, {
    annotationsDir: `${folder}/browser-annotations`,
    onAnnotateState: (page) => broadcast('browser:annotate:state', page),
    onWindowKept: () => {
      broadcast('window:closing', {});
      mainWindow.get()?.raise().catch(ignoreGone); // the desktop's bar closes minimised windows, too
    },
    vetting: () => import('../../actionSafety/links.ts'),
    accounts: desktop && {
      openWindow: (options) => desktop.openWindow(options),
      labelOf: (accountId) => state().web.getWebAccount(accountId)?.label ?? '',
      onWindowClosed: (paneId) => void state().panes.closePane(paneId),
    },
  });
  mainWindow.on('loaded', () => void browser.restorePages());

  const router = new PaneRouter({ terminal, mock: new MockPaneService(sink), maestro, browser, halvek });
  const brake = new OutputBrake(router);
  const pushes = new PushQueue((channel, payload) => {
    const taken = channel === 'pane:event' ? brake.sent(payload as PaneEvent) : undefined;
    const window = mainWindow.get();
    if (window) window.push(channel, payload, taken);
    else taken?.();
  });
  listen('window', (channel, payload) => pushes.push(channel, payload));

  return { router, maestro, halvek, browser, pushes, handlers: browserHandlers(browser) };
};
