import { ignoreGone } from './commandError.ts';
import type { Connection, Session } from './connection.ts';

/**
 * Prepares each frame of another site in a page, before its first document. These run in processes of their own, where the
 * page's scripts don't reach; the browser holds each back until it is done, which takes it a few milliseconds. But it does
 * not hold a sandboxed one whose text stands in the page around it (`srcdoc`).
 */
export const prepareForeignFrames = (
  connection: Connection,
  page: Session,
  prepare: (frame: Session, isHeld: boolean) => Promise<unknown>,
): Promise<unknown> => {
  page.on('Target.attachedToTarget', ({ sessionId, waitingForDebugger }) => {
    const frame = connection.adopt(sessionId);
    Promise.all([
      frame.send('Page.enable'),
      prepare(frame, waitingForDebugger),
      prepareForeignFrames(connection, frame, prepare),
      frame.send('Runtime.runIfWaitingForDebugger'),
    ]).catch(ignoreGone);
  });
  const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
  return page.send('Target.setAutoAttach', { ...options, filter: [{ type: 'iframe' }] });
};
