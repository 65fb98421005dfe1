import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { ignoreGone } from '../../runtime/commandError.ts';
import type { Comments } from './comments/comments.ts';
import type { BrowserPaneService } from './service.ts';

export const browserHandlers = (browser: BrowserPaneService) => {
  const comment = async (paneId: string, change: (comments: Comments) => unknown) => {
    const pane = browser.require(paneId);
    await change(pane.comments);
    return pane.state;
  };

  /** Their next key is for the page, as in any browser. */
  const byPerson = (paneId: string) => {
    const pane = browser.find(paneId);
    pane?.raise().catch(ignoreGone);
    return pane;
  };

  return {
    'browser:bounds': ({ paneId, visible, ...rect }) => {
      browser.setBounds(paneId, rect, visible);
      return { ok: true }; // in any case: the layout of the page must not fail
    },
    'browser:state': ({ paneId }) => browser.require(paneId).state,
    'browser:navigate': async ({ paneId, url }) => {
      const answer = await byPerson(paneId)?.load(url, 'person');
      return answer ?? { ok: false, message: 'pane does not exist' };
    },
    'browser:history': async ({ paneId, action }) => {
      byPerson(paneId);
      return { ok: await browser.require(paneId).move(action) };
    },
    'browser:answer': async ({ paneId, questionId, accept, text }) => {
      await browser.require(paneId).answer(questionId, accept, text);
      return { ok: true };
    },
    'browser:download': async ({ paneId, id, action }) => {
      await browser.require(paneId).downloads.act(id, action);
      return { ok: true };
    },
    'browser:unsaved': async ({ paneIds }) => ({
      titles: await browser.unsaved(paneIds),
      downloads: [...browser.downloading.values()],
    }),
    'browser:annotate:setMode': ({ paneId, enabled }) => comment(paneId, (comments) => comments.setMode(enabled)),
    'browser:annotate:update': ({ paneId, id, comment: text }) =>
      comment(paneId, (comments) => comments.update(id, text)),
    'browser:annotate:remove': ({ paneId, id }) => comment(paneId, (comments) => comments.remove(id)),
    'browser:annotate:clear': ({ paneId }) => comment(paneId, (comments) => comments.clear()),
  } satisfies Partial<Handlers>;
};
