import { onTestFinished, vi } from 'vitest';
import { TeachLog } from '../../src/main/teach/recorder/log.ts';
import { windowTeachRecorder } from '../../src/main/teach/recorder/window.ts';
import type { View } from '../../src/runtime/view.ts';
import type { Window } from '../../src/runtime/window.ts';
import type { Browser } from '../web/startBrowser.ts';

const soon = { timeout: 20_000 };

/** Opens the recorder's window on a page of the test's own. Input sent through the protocol is trusted, as a person's is. */
export const recordIn = async ({ site, runtime }: Browser, html: string) => {
  site.pages['/task'] = html;
  const log = new TeachLog(site.origin);
  const reports: unknown[] = [];
  let view!: View;
  const windows: View[] = [];
  const opened = (own: Window) => {
    const addView = own.addView.bind(own);
    own.addView = async (options) =>
      (view = await addView({ ...options, opened: (one) => windows.push(one) > 0 && options.opened!(one) }));
  };
  const recorder = windowTeachRecorder((options) => runtime.openWindow({ ...options, opened }), soon.timeout);
  const window = await recorder({
    accountId: 'shop',
    startUrl: `${site.origin}/task`,
    title: 'Teaching',
    echo: () => log.echoState(),
    onPage: (event) => (reports.push(event), log.page(event)),
    onNavigate: (...navigation) => log.navigation(...navigation),
    onRequest: (request) => log.request(request),
    onInput: (at, kind) => log.personInput(at, kind),
    onClosed: () => {},
  });
  onTestFinished(() => window.close());
  const loaded = (path: string) =>
    vi.waitUntil(
      () => view.run(`location.pathname === '${path}' && document.readyState === 'complete'`).catch(() => false),
      soon,
    );
  await loaded('/task');
  await view.capture(); // drawn: only then does the mouse find anything
  const page = await view.debug();
  return {
    view,
    windows,
    log,
    reports,
    loaded,
    click: async (selector: string) => {
      const { x, y } = await view.run(`document.querySelector('${selector}').getBoundingClientRect().toJSON()`);
      await view.click(x + 5, y + 5);
    },
    type: async (text: string) => {
      for (const key of text) {
        await page.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
        await page.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
      }
    },
    /** Ends the recording. The steps after the first load, in short. */
    steps: async () => {
      await window.close();
      return log
        .steps()
        .slice(1)
        .map(({ kind, target, value, sends }) =>
          [kind, target?.name, value?.kind, sends && 'sends'].filter(Boolean).join(' '),
        );
    },
  };
};
