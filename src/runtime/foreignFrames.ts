import { ignoreGone } from './commandError.ts';
import type { Connection, Session } from './connection.ts';

/**
 * Runs a script first in each document of the frames of other sites in a page. These run in processes of their own, where
 * the page's scripts don't reach; the browser holds each back until it has ours, which takes it a few milliseconds.
 */
export const runInForeignFrames = (connection: Connection, page: Session, source: string): Promise<unknown> => {
  page.on('Target.attachedToTarget', ({ sessionId }) => {
    const frame = connection.adopt(sessionId);
    Promise.all([
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      runInForeignFrames(connection, frame, source),
      frame.send('Runtime.runIfWaitingForDebugger'),
    ]).catch(ignoreGone);
  });
  const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
  return page.send('Target.setAutoAttach', { ...options, filter: [{ type: 'iframe' }] });
};
