import { randomBytes, randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { type BrowserAnnotation, MAX_ANNOTATIONS_PER_PANE } from '@halvek/shared/domain/browserAnnotation';
import { cutText } from '@halvek/shared/values';
import { fromView } from '../../../runtime/localFiles.ts';
import { pageKey } from '../address.ts';
import { BrowserAnnotateError } from '../errors.ts';
import type { OverlayPin } from '../page/contract.ts';
import type { BrowserPane } from '../pane.ts';
import { say } from '../texts.ts';
import {
  annotationPrefix,
  buildOverlayScript,
  overlayApiExpression,
  type PageAnnotationPayload,
  parsePageMessage,
} from './message.ts';
import { buildAnnotation, cropArea, renumber } from './pins.ts';

const WORLD = 'comments';

/** Comment Mode of one pane: the pins on its pages, and the overlay that shows and makes them. */
export class Comments {
  enabled = false;
  /** In the order of their numbers. */
  pins: BrowserAnnotation[] = [];
  readonly #pane: BrowserPane;
  readonly #folder: string | undefined;
  readonly #changed: () => void;
  readonly #nonce = randomBytes(16).toString('hex');
  readonly #prefix = annotationPrefix(this.#nonce);
  /** The page of each pin, by the pin's id. */
  readonly #pageKeys = new Map<string, string>();
  #saved: Promise<void> = Promise.resolve();

  /** `folder` is where all panes keep their pictures; without one there are none. */
  constructor(pane: BrowserPane, folder: string | undefined, changed: () => void) {
    this.#pane = pane;
    this.#folder = folder && /^[\w-]+$/.test(pane.id) ? path.join(folder, pane.id) : undefined;
    this.#changed = changed;
  }

  async setMode(enabled: boolean): Promise<void> {
    this.enabled = enabled;
    await this.sync();
    this.#pane.appendLog(say(enabled ? 'commentsOn' : 'commentsOff'));
    this.#changed();
  }

  /** Gives the document its overlay, when it needs one, and brings that up to date. */
  async sync(): Promise<void> {
    if (this.enabled || this.pins.length > 0) await this.#run(buildOverlayScript(this.#nonce));
    await this.#call(`setMode(${this.enabled})`);
    if (this.pins.length > 0) await this.#render();
  }

  /** A line of the page's console. Only the overlay's begin with the prefix. */
  receive(text: string): void {
    if (!text.startsWith(this.#prefix)) return;
    const payload = parsePageMessage(text, this.#prefix);
    if (!payload) return void this.#call('show()');
    // One after another, so that the numbers follow the order in which the comments were written.
    this.#saved = this.#saved
      .then(() => this.#save(payload))
      .catch((error: Error) => this.#pane.appendLog(say('annotationFailed', { reason: error.message })));
  }

  update(id: string, comment: string): void {
    this.#require(id);
    this.pins = this.pins.map((pin) => (pin.id === id ? { ...pin, comment: comment.trim() } : pin));
    this.#changed();
  }

  remove(id: string): void {
    this.#require(id);
    this.clear({ ids: [id] });
  }

  clear({ ids, keepFiles = false }: { ids?: string[]; keepFiles?: boolean } = {}): void {
    const isGone = ({ id }: BrowserAnnotation) => !ids || ids.includes(id);
    for (const { id, screenshotPath } of this.pins.filter(isGone)) {
      this.#pageKeys.delete(id);
      if (screenshotPath && !keepFiles) rm(screenshotPath).catch(() => {}); // it only takes room
    }
    this.pins = renumber(this.pins.filter((pin) => !isGone(pin)));
    void this.#render();
    this.#changed();
  }

  /** Writes all that is known of the pins to a file for the agent, and returns its path. */
  async writeJson(pins: BrowserAnnotation[]): Promise<string | null> {
    if (!this.#folder) return null;
    const file = path.join(this.#folder, `batch-${Date.now()}-${randomUUID().slice(0, 8)}.json`);
    await mkdir(this.#folder, { recursive: true });
    await writeFile(file, `${JSON.stringify({ paneId: this.#pane.id, annotations: pins }, null, 2)}\n`, {
      mode: 0o600,
    });
    return file;
  }

  #require(id: string): void {
    if (!this.pins.some((pin) => pin.id === id)) {
      throw new BrowserAnnotateError('NOT_FOUND', `annotation ${id} does not exist`);
    }
  }

  async #save(payload: PageAnnotationPayload): Promise<void> {
    const isFull = this.pins.length >= MAX_ANNOTATIONS_PER_PANE;
    if (this.#pane.closed) return;
    if (!this.enabled || isFull || !payload.comment.trim()) return void this.#call('show()');
    const key = pageKey(this.#pane.url);
    const id = randomUUID();
    const screenshotPath = await this.#captureCrop(id, payload).catch(() => null); // the comment counts, not the picture
    const pin = buildAnnotation(
      { ...payload, pageUrl: fromView(payload.pageUrl) },
      { id, paneId: this.#pane.id, index: this.pins.length + 1, screenshotPath, createdAt: Date.now() },
    );
    this.pins = [...this.pins, pin];
    this.#pageKeys.set(id, key);
    this.#pane.appendLog(`📍 #${pin.index} ${pin.kind}: ${cutText(pin.comment, 80)}`);
    void this.#render();
    this.#changed();
  }

  async #captureCrop(id: string, { rect, viewport }: PageAnnotationPayload): Promise<string | null> {
    const area = cropArea(rect, viewport);
    if (!this.#folder || !area) return null;
    const picture = await this.#pane.page().capture({ area });
    const file = path.join(this.#folder, `${id}.png`);
    await mkdir(this.#folder, { recursive: true });
    await writeFile(file, picture);
    return file;
  }

  #render(): Promise<unknown> {
    const here = pageKey(this.#pane.url);
    const pins = this.pins
      .filter(({ id }) => this.#pageKeys.get(id) === here)
      .map(({ index, element, rect, scroll }): OverlayPin => {
        const docRect = { ...rect, x: rect.x + scroll.x, y: rect.y + scroll.y };
        return { index, selector: element?.selector ?? null, docRect };
      });
    return this.#call(`render(${JSON.stringify(pins)})`);
  }

  #call(call: string): Promise<unknown> {
    return this.#run(overlayApiExpression(call));
  }

  /** A page without the overlay is still a page: its failures are nobody's concern. */
  async #run(script: string): Promise<unknown> {
    return Promise.try(() => this.#pane.page().run(script, WORLD)).catch(() => null);
  }
}
