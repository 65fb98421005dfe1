import type { View } from './view.ts';

const BINDING = 'reportToApp';
/** The addresses of so many open sockets are remembered. */
const SOCKETS_MAX = 64;

export type RequestChannel = 'http' | 'ping' | 'ws';

interface WatchOptions {
  /** As for `View.run`. */
  world: string;
  /** The text of a function. It runs before the page's own scripts in each top document, and gets a way to `onReport`. */
  script: string;
  onReport: (text: string) => void;
  /** Each request, and each frame sent on a WebSocket (method "WS"). Bodies can hold passwords: none is handed on. */
  onRequest: (method: string, url: string, channel: RequestChannel) => void;
}

/** Hears what happens in a view, from its next document on and until it is closed. The page can neither see nor fake it. */
export const watch = async (view: View, { world, script, onReport, onRequest }: WatchOptions): Promise<void> => {
  const page = await view.debug();
  const sockets = new Map<string, string>();
  page.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && onReport(payload));
  page.on('Network.webSocketCreated', ({ requestId, url }) => {
    if (sockets.set(requestId, url).size > SOCKETS_MAX) sockets.delete(sockets.keys().next().value!);
  });
  page.on('Network.webSocketClosed', ({ requestId }) => sockets.delete(requestId));
  page.on('Network.webSocketFrameSent', ({ requestId }) => onRequest('WS', sockets.get(requestId) ?? '', 'ws'));
  page.on('Network.requestWillBeSent', ({ type, request: { method, url } }) => {
    if (type !== 'CSPViolationReport') onRequest(method, url, type === 'Ping' ? 'ping' : 'http');
  });
  await Promise.all([
    page.send('Page.enable'),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `if (window === top) (${script})((text) => ${BINDING}(text))`,
      worldName: world,
      runImmediately: true, // a window that a page has opened can show something already
    }),
    page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 }),
  ]);
};
