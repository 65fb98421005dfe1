import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';

type Options = Protocol.Page.CaptureScreenshotRequest;

/** Takes the pictures of one page. Those that overlap would else move it. */
export class Camera {
  readonly #page: Session;
  /** Pictures that somebody waits for, and those that the page was asked for. */
  #wanted = 0;
  #asked = 0;
  #isDisplaced = false;

  constructor(page: Session) {
    this.#page = page;
  }

  /** What the page shows. One that is hidden or just being loaded may give a picture only when the next is asked for. */
  async take(options: Options = {}): Promise<Buffer> {
    const asked: Promise<{ data: string }>[] = [];
    this.#wanted += 1;
    try {
      for (let patience = 100; patience < 20_000; patience *= 2) {
        asked.push(this.#ask(options));
        const taken = await Promise.race([...asked, wait(patience, null)]);
        if (taken) return Buffer.from(taken.data, 'base64');
      }
      throw new Error('The page gives no picture');
    } finally {
      this.#wanted -= 1;
      this.#putBack();
    }
  }

  async #ask(options: Options): Promise<{ data: string }> {
    this.#asked += 1;
    this.#isDisplaced ||= this.#asked > 1;
    try {
      return await this.#page.send('Page.captureScreenshot', options);
    } catch (error) {
      if (!/Not attached to an active page|Unable to capture/.test(String(error))) throw error;
      return new Promise(() => {}); // another page comes in its place, and gives the next one
    } finally {
      this.#asked -= 1;
      this.#putBack();
    }
  }

  /** Each picture moves the page to its clip, then back to where it was: for a second one, that is the first's clip. */
  #putBack(): void {
    if (this.#wanted > 0 || !this.#isDisplaced) return;
    this.#isDisplaced = this.#asked > 0; // a late one moves it again
    this.#page.send('Emulation.clearDeviceMetricsOverride').catch(ignoreGone);
  }
}
