/** What the browser tools ask of the browser panes. */
import type { PageProbe } from '../../browser/page/contract.ts';

export interface BrowserPanes {
  navigate(paneId: string, target: string): Promise<{ ok: true; url: string } | { ok: false; message: string }>;
  /** Whether the person types there. Act only while they don't, see `personFirst`. */
  personTypes(paneId: string): boolean;
  /** Waits for a pause in that. False when there is none for long. */
  untilPersonRests(paneId: string, signal?: AbortSignal): Promise<boolean>;
  /** Whatever the page asks meanwhile is declined, and the person's unsaved text is not lost. */
  asAgent<T>(paneId: string, steps: () => Promise<T>): Promise<T>;
  /** How long a step waits for the page. */
  readonly patienceMs: number;
  /** Whether the page takes a step now: it waits for that, but no longer. */
  answers(paneId: string): Promise<boolean>;
  read(paneId: string): Promise<PageRead | { ok: false; message: string }>;
  /** Whether the person would lose what they have typed there. */
  holdsText(paneId: string): Promise<boolean>;
  /** The page with what a click on each element would do; null when the pane has no page that answers. */
  probe(paneId: string): Promise<PageProbe | null>;
  /** While the step runs, the page opens no dialog for files. True when it wanted to. */
  withoutFileDialog(paneId: string, step: () => Promise<void>): Promise<boolean>;
  /** These four answer false for a pane without a browser. */
  click(
    paneId: string,
    x: number,
    y: number,
    isStillThere?: () => boolean | Promise<boolean>,
    /** Called right before the click goes out. It may throw. */
    leaving?: () => void,
  ): Promise<boolean>;
  type(paneId: string, text: string, options?: { signal?: AbortSignal | undefined }): Promise<boolean>;
  press(paneId: string, key: BrowserKey): Promise<boolean>;
  /** Down, when positive. */
  scroll(paneId: string, deltaY: number): boolean | Promise<boolean>;
  screenshot(paneId: string): Promise<{ ok: true; path: string } | { ok: false; message: string }>;
  /** What the page has asked since, by `alert`, `confirm` or `prompt`; all of it was declined. */
  takeDeclined?(paneId: string): { text: string }[];
  /** Whether an agent has pressed what gives a file since. Nothing was saved. */
  takeWantedFile?(paneId: string): boolean;
  /** The last ones, without typed text and queries. */
  actionHistory(paneId: string): readonly string[];
  /** Checks the link once more, and opens its address instead of clicking. `moved`: the page has changed all the same. */
  activateVerified(
    paneId: string,
    element: { index: number; x: number; y: number; fp: string; href: string | null },
  ): Promise<{ ok: true; url: string | null } | { ok: false; reason: string; moved: boolean }>;
}

type BrowserKey = 'Enter' | 'Tab' | 'Escape' | 'Backspace';

export interface PageRead extends Omit<PageProbe, 'clickables'> {
  ok: true;
  clickables: { label: string; x: number; y: number }[];
}
