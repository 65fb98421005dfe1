import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Connection, Session } from './connection.ts';
import type { Ready } from './frame.ts';
import { STUCK_MS } from './hands.ts';
import { pageCall, pageFunction } from './pageScripts.ts';
import { preparePage } from './preparePage.ts';

export interface Spot {
  /** Of the page or frame that has to be told of the mouse. */
  session: Session;
  x: number;
  y: number;
}

/** An element, as the browser's protocol names it. */
interface Focused {
  session: Session;
  objectId: string;
}

/** A point of the page in the coordinates of what a box shows, however that is moved, turned or scaled. */
const pointIn = ({ border, content, width, height }: Protocol.DOM.BoxModel, x: number, y: number) => {
  const [left, top, right, rightTop, , , bottomLeft, bottom] = border as [number, ...number[]] & { length: 8 };
  const [ax, ay, bx, by] = [right! - left, rightTop! - top!, bottomLeft! - left, bottom! - top!];
  const area = ax * by - ay * bx;
  const inBox = (px: number, py: number) => ({
    x: (((px - left) * by - (py - top!) * bx) / area) * width,
    y: (((py - top!) * ax - (px - left) * ay) / area) * height,
  });
  const [from, to, point] = [inBox(content[0]!, content[1]!), inBox(content[4]!, content[5]!), inBox(x, y)];
  const isInside = point.x >= from.x && point.x < to.x && point.y >= from.y && point.y < to.y;
  return isInside ? { x: point.x - from.x, y: point.y - from.y } : undefined;
};

/** The frames of other sites in a page. They run in processes of their own, where the page's scripts don't reach. */
export class ForeignFrames {
  readonly #connection: Connection;
  readonly #pageId: string;
  /** By id, the page's own too; undefined once they have crashed. */
  readonly #sessions = new Map<string, Session | undefined>();

  constructor(connection: Connection, page: Session, pageId: string) {
    this.#connection = connection;
    this.#pageId = pageId;
    this.#sessions.set(pageId, page);
  }

  /**
   * Prepares each before its first document. The browser holds it back until that is done, which takes it a few
   * milliseconds. But it does not hold a sandboxed one whose text stands in the page around it (`srcdoc`). With the frames
   * it holds the page's workers and worklets, whatever the filter says, so these are named there too, to be let go.
   */
  prepare(
    prepare: (frame: Session, isHeld: boolean) => Promise<unknown>,
    around = this.#sessions.get(this.#pageId)!,
  ): Promise<unknown> {
    around.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type }, waitingForDebugger }) => {
      const frame = this.#connection.adopt(sessionId);
      if (type !== 'iframe') return void frame.send('Runtime.runIfWaitingForDebugger').catch(ignoreGone);
      this.#sessions.set(targetId, frame);
      frame.on('detached', () => {
        if ([frame, undefined].includes(this.#sessions.get(targetId))) this.#sessions.delete(targetId);
      });
      frame.on('Inspector.targetCrashed', () => this.#sessions.set(targetId, undefined));
      frame.on('Inspector.targetReloadedAfterCrash', () => this.#sessions.set(targetId, frame));
      Promise.all([
        preparePage(frame),
        prepare(frame, waitingForDebugger),
        this.prepare(prepare, frame),
        frame.send('Runtime.runIfWaitingForDebugger'),
      ]).catch(ignoreGone);
    });
    const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    return around.send('Target.setAutoAttach', {
      ...options,
      filter: [{ type: 'iframe' }, { type: 'worker' }, { type: 'worklet' }],
    });
  }

  /**
   * Whom the mouse has to be sent to at a point. The browser finds these frames only below a pointer, and a hidden page
   * takes none: it would drop the click, and report it as done.
   */
  async spotAt(x: number, y: number, frameId = this.#pageId): Promise<Spot> {
    const session = this.#sessions.get(frameId);
    if (!session) throw new Error('What the page shows there is of another site and has crashed: nothing was done.');
    if (this.#sessions.size === 1) return { session, x, y };
    const { cssLayoutViewport: scrolled } = await session.send('Page.getLayoutMetrics');
    const place = { x: Math.round(x + scrolled.pageX), y: Math.round(y + scrolled.pageY) };
    const found = await session.send('DOM.getNodeForLocation', place).catch(() => {}); // outside of the page is nothing
    if (!found) return { session, x, y };
    const { backendNodeId } = found;
    const { node } = await session.send('DOM.describeNode', { backendNodeId });
    if (!node.frameId || !this.#sessions.has(node.frameId)) return { session, x, y };
    const inner = pointIn((await session.send('DOM.getBoxModel', { backendNodeId })).model, x, y);
    return inner ? this.spotAt(inner.x, inner.y, node.frameId) : { session, x, y }; // that is on its edge
  }

  /** A frame that has the focus keeps it, although the window's keyboard comes to the page itself. */
  async keepFocus(isForKeys: boolean): Promise<Ready | undefined> {
    const focused = await this.#focused().catch((error: unknown) => {
      if (isForKeys) throw error; // a click needs no focus
    });
    if (!focused) return undefined;
    return async (isTaken) => {
      const isBack = await this.#refocus(focused, isTaken).catch(ignoreGone);
      if (!isBack && isForKeys)
        throw new Error('The page has taken the focus out of its frame, so no key was pressed.');
    };
  }

  /** What a function says of the element that has the focus in a frame; undefined while none has it there. */
  async askFocused(question: string): Promise<any> {
    const focused = await this.#focused();
    if (!focused) return undefined;
    const { session, objectId } = focused;
    const ask = { objectId, functionDeclaration: question, arguments: [{ objectId }], returnByValue: true };
    return (await session.send('Runtime.callFunctionOn', ask)).result.value;
  }

  /** Gives the focus back to an element of a frame. False when the page does not let it. */
  async refocus(session: Session, objectId: string): Promise<boolean> {
    return this.#refocus({ session, objectId }, false);
  }

  async #focused(): Promise<Focused | undefined> {
    const stuck = wait(STUCK_MS, 'stuck' as const, { ref: false });
    const focused = await Promise.race([this.#focusedIn(this.#pageId), stuck]);
    if (focused === 'stuck') throw new Error('What has the focus does not answer, so no key was pressed.');
    return focused;
  }

  /** What has the focus in a frame of the page, of whichever site. */
  async #focusedIn(frameId: string): Promise<Focused | undefined> {
    const session = this.#sessions.get(frameId);
    if (!session) return undefined;
    const contextId = await this.#worldIn(session, frameId);
    const expression = pageCall('focus', 'focusedInFrame');
    const { objectId } = (await session.send('Runtime.evaluate', { expression, contextId })).result;
    if (!objectId) return undefined;
    const { node } = await session.send('DOM.describeNode', { objectId });
    const { frameId: inner } = node;
    return inner && this.#sessions.has(inner) ? this.#focusedIn(inner) : { session, objectId };
  }

  /**
   * The window's keyboard comes to the page itself, and takes the focus out of its frames: this leads it back. False when
   * the page does not let it.
   */
  async #refocus({ session, objectId }: Focused, isTaken: boolean): Promise<boolean> {
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: pageFunction('focus', 'refocus'),
      arguments: [{ objectId }, { value: isTaken }],
      awaitPromise: true,
      returnByValue: true,
    });
    const page = this.#sessions.get(this.#pageId);
    if (result.value !== true || !page) return false;
    // The browser sends the next key there once the page, too, has heard of it.
    return page.evaluate(pageCall('focus', 'untilInFrame'), await this.#worldIn(page, this.#pageId));
  }

  async #worldIn(session: Session, frameId: string): Promise<number> {
    return (await session.send('Page.createIsolatedWorld', { frameId, worldName: 'app' })).executionContextId;
  }
}
