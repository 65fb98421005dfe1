import type { SentRequest } from './sentRequests.ts';
import type { View } from './view.ts';

const BINDING = 'reportToApp';

interface WatchOptions {
  /** As for `View.run`. */
  world: string;
  /** The text of a function. It runs before the page's own scripts in each top document, and gets a way to `onReport`. */
  script: string;
  onReport: (text: string) => void;
  onRequest: (request: SentRequest) => void;
}

/** Hears what happens in a view, from its next document on and until it is closed. The page can neither see nor fake it. */
export const watch = async (view: View, { world, script, onReport, onRequest }: WatchOptions): Promise<void> => {
  const page = await view.debug();
  page.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && onReport(payload));
  await Promise.all([
    page.send('Page.enable'),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: BINDING, executionContextName: world }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `if (window === top) (${script})((text) => ${BINDING}(text))`,
      worldName: world,
      runImmediately: true, // a window that a page has opened can show something already
    }),
    view.hearRequests(onRequest),
  ]);
};
