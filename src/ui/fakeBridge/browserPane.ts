/** A page with comments, for browser panes over the fake bridge. */
import type { BrowserAnnotateState, BrowserAnnotation } from '@halvek/shared/domain/browserAnnotation';
import type { FakeBridge, Replies } from './fakeBridge.ts';

const pin = (index: number, comment: string, rest: Partial<BrowserAnnotation> = {}): BrowserAnnotation => ({
  id: `pin-${index}`,
  paneId: 'pane-browser-5',
  index,
  kind: 'region',
  comment,
  pageUrl: 'http://localhost:5173/sign-in',
  pageTitle: 'Sign in',
  point: { x: 0, y: 0 },
  rect: { x: 84, y: 120.4, width: 320, height: 48 },
  scroll: { x: 0, y: 0 },
  viewport: { width: 800, height: 600, dpr: 1 },
  element: null,
  screenshotPath: null,
  createdAt: Date.now(),
  ...rest,
});

export const browserReplies = (push: FakeBridge['push']): Replies => {
  let state: BrowserAnnotateState = {
    paneId: 'pane-browser-5',
    enabled: false,
    url: 'http://localhost:5173/sign-in',
    title: 'Sign in',
    canGoBack: true,
    canGoForward: false,
    question: null,
    downloads: [],
    annotations: [
      pin(1, 'This should be the first choice', {
        kind: 'element',
        element: { selector: 'main > form > button.primary', tag: 'button', text: 'Continue', html: '', styles: {} },
        screenshotPath: '/tmp/pin-1.png',
      }),
      pin(2, 'Too close to the button above'),
    ],
  };
  const change = (next: Partial<BrowserAnnotateState>) => {
    state = { ...state, ...next };
    push('browser:annotate:state', state);
    return state;
  };
  const withPins = (annotations: BrowserAnnotation[]) =>
    change({ annotations: annotations.map((annotation, index) => ({ ...annotation, index: index + 1 })) });
  return {
    'browser:bounds': { ok: true },
    'browser:state': ({ paneId }) => ({ ...state, paneId }),
    'browser:navigate': ({ url }) => {
      if (!/^[\w.]+[:.]/.test(url)) return { ok: false };
      change({ url, canGoBack: true });
      return { ok: true, url };
    },
    'browser:history': { ok: true },
    'browser:unsaved': { titles: [], downloads: [] },
    'browser:answer': () => {
      change({ question: null });
      return { ok: true };
    },
    'browser:download': { ok: true },
    'browser:annotate:setMode': ({ enabled }) => change({ enabled }),
    'browser:annotate:update': ({ id, comment }) =>
      withPins(state.annotations.map((old) => (old.id === id ? { ...old, comment } : old))),
    'browser:annotate:remove': ({ id }) => withPins(state.annotations.filter((old) => old.id !== id)),
    'browser:annotate:clear': () => withPins([]),
    'browser:annotate:send': ({ target }) => {
      const count = state.annotations.length;
      withPins([]);
      return target.kind === 'mission'
        ? { delivered: 'mission', missionId: target.missionId, count }
        : { delivered: 'newMission', missionId: 'new', count };
    },
  };
};
