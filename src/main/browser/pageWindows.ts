import { ignoreGone } from '../../runtime/commandError.ts';
import { firstOf } from '../../runtime/firstOf.ts';
import type { View } from '../../runtime/view.ts';

/** Each takes memory. Of more, the oldest goes, unless it holds text that is not saved. */
const MOST_WINDOWS = 10;

/** The page in view, and those behind it. A window that a page opens takes its place, and leads back to it. */
export class PageWindows {
  current: View | undefined;
  /** Each has opened the next one, the last of them the page in view. */
  #openers: View[] = [];
  /** Windows in which nothing is to be seen yet. */
  readonly #empty = new Set<View>();
  /** Settles when the site has answered in the window that was opened last. */
  opening: Promise<unknown> = Promise.resolve();
  readonly #place: (view: View, isInView: boolean) => Promise<unknown>;
  readonly #changed: () => void;

  /** `changed` when another page is in view. */
  constructor(place: (view: View, isInView: boolean) => Promise<unknown>, changed: () => void) {
    this.#place = place;
    this.#changed = changed;
  }

  /** The one in view first. */
  get pages(): View[] {
    return this.current?.closed === false ? [this.current, ...this.#openers.toReversed()] : [];
  }
  /** One that is not in view can ask, too, and keep the others from going on. */
  get asking(): View | undefined {
    return [...this.pages, ...this.#empty].find(({ question }) => question);
  }
  get canClose(): boolean {
    return this.#openers.length > 0;
  }
  isBehind(view: View): boolean {
    return this.#openers.includes(view);
  }

  add(view: View): void {
    const [oldest] = this.#empty;
    if (this.#empty.size >= MOST_WINDOWS) oldest!.close().catch(ignoreGone);
    this.#empty.add(view);
    this.opening = firstOf(view, ['navigated', 'idle', 'closed']);
    view.once('filled', () => {
      const opener = this.current;
      if (!this.#empty.delete(view) || !opener) return;
      this.#openers.push(opener);
      void this.#show(view, opener);
      const oldest = this.#openers.at(-1 - MOST_WINDOWS);
      if (oldest) this.#drop(oldest).catch(ignoreGone);
    });
    view.once('closed', () => this.#remove(view));
  }

  async #drop(view: View): Promise<void> {
    if (!(await view.holdsUnsaved())) await view.close();
  }

  async #show(view: View, before?: View): Promise<void> {
    this.current = view;
    const hadKeyboard = await before?.hasFocus().catch(ignoreGone);
    await this.#place(view, true).catch(ignoreGone);
    if (hadKeyboard) await view.focus().catch(ignoreGone);
    // It is in view again where the new window has closed itself at once.
    if (before && before !== this.current) await this.#place(before, false).catch(ignoreGone);
    if (view === this.current) this.#changed();
  }

  #remove(view: View): void {
    this.#empty.delete(view);
    this.#openers = this.#openers.filter((one) => one !== view && !one.closed);
    const opener = view === this.current && this.#openers.pop();
    if (opener) void this.#show(opener);
  }

  /** Back to the page that has opened the one in view. That is asked first whether its text may be lost. */
  async close(): Promise<void> {
    const view = this.current!;
    if (!(await view.leave())) return;
    const hadKeyboard = await view.hasFocus();
    await view.close();
    if (hadKeyboard) await this.current?.focus().catch(ignoreGone);
  }

  /** Of those in which nothing is to be seen yet. */
  async hideEmpty(): Promise<void> {
    await Promise.all(Array.from(this.#empty, (view) => this.#place(view, false)));
  }

  /** The page in view has been led elsewhere: those behind it are no way back any more, unless text would be lost there. */
  async dropOthers(): Promise<void> {
    if (this.#openers.length + this.#empty.size === 0) return;
    await this.current?.keep();
    await Promise.all([
      ...this.#openers.map((view) => this.#drop(view)),
      ...Array.from(this.#empty, (view) => view.close()),
    ]);
  }

  async closeAll(): Promise<void> {
    const views = [...this.#empty, ...this.#openers, ...(this.current ? [this.current] : [])];
    this.#openers = [];
    await Promise.all(views.map((view) => view.close()));
  }
}
