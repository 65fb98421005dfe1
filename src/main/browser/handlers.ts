import type { Handlers } from '@halvek/shared/ipc/channels/index';
import type { BrowserPaneService } from './service.ts';

export const browserHandlers = (browser: BrowserPaneService) =>
  ({
    'browser:bounds': ({ paneId, visible, ...rect }) => {
      browser.setBounds(paneId, rect, visible);
      return { ok: true }; // in any case: the layout of the page must not fail
    },
    'browser:state': ({ paneId }) => browser.annotateState(paneId),
    'browser:navigate': ({ paneId, url }) => browser.navigate(paneId, url, 'person'),
    'browser:history': ({ paneId, action }) => browser.history(paneId, action),
    'browser:answer': async ({ paneId, questionId, accept, text }) => {
      await browser.answerPage(paneId, questionId, accept, text);
      return { ok: true };
    },
    'browser:download': async ({ paneId, id, action }) => {
      await browser.download(paneId, id, action);
      return { ok: true };
    },
    'browser:unsaved': async ({ paneIds }) => ({ titles: await browser.unsaved(paneIds) }),
    'browser:annotate:setMode': ({ paneId, enabled }) => browser.setAnnotateMode(paneId, enabled),
    'browser:annotate:update': ({ paneId, id, comment }) => browser.updateAnnotation(paneId, id, comment),
    'browser:annotate:remove': ({ paneId, id }) => browser.removeAnnotation(paneId, id),
    'browser:annotate:clear': ({ paneId }) => browser.clearAnnotations(paneId),
  }) satisfies Partial<Handlers>;
