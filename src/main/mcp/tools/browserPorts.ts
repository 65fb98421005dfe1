/** What the browser tools ask of the browser panes, and of who decides there in the maestro's place. */

export interface BrowserPanes {
  navigate(paneId: string, target: string): Promise<{ ok: true; url: string } | { ok: false; message: string }>;
  read(paneId: string): Promise<PageRead | { ok: false; message: string }>;
  /** The page with what a click on each element would do; null when the pane has no page that answers. */
  probe(paneId: string): Promise<PageProbe | null>;
  /** These four answer false for a pane without a browser. */
  click(paneId: string, x: number, y: number): Promise<boolean>;
  type(paneId: string, text: string): Promise<boolean>;
  press(paneId: string, key: BrowserKey): Promise<boolean>;
  /** Down, when positive. */
  scroll(paneId: string, deltaY: number): boolean | Promise<boolean>;
  screenshot(paneId: string): Promise<{ ok: true; path: string } | { ok: false; message: string }>;
  /** What the page has asked since, by `alert`, `confirm` or `prompt`; all of it was declined. */
  takeDeclined?(paneId: string): string[];
  /** The last ones, without typed text and queries. */
  actionHistory(paneId: string): readonly string[];
  /** Checks the link once more, and opens its address instead of clicking. `moved`: the page has changed all the same. */
  activateVerified(
    paneId: string,
    element: { index: number; x: number; y: number; fp: string; href: string | null },
  ): Promise<{ ok: true; url: string | null } | { ok: false; reason: string; moved: boolean }>;
}

export type BrowserKey = 'Enter' | 'Tab' | 'Escape' | 'Backspace';

interface Page {
  title: string;
  url: string;
  text: string;
}
export interface PageRead extends Page {
  ok: true;
  clickables: { label: string; x: number; y: number }[];
}
export interface PageProbe extends Page {
  clickables: { label: string; x: number; y: number; fp: string; facts: { href: string | null } }[];
}

/** Chooses the next step on a page with the decision service, and lets none pass that looks irreversible. */
export interface BrowserPilot {
  /** Without a usable answer the plan is a "fallback": the maestro goes on by itself. */
  plan(step: {
    goal: string;
    probe: PageProbe;
    history: readonly string[];
    signal?: AbortSignal | undefined;
  }): Promise<BrowserPlan>;
  /** The record and the note of an element that was refused at the moment of acting. */
  refusal(element: number, reason: string, moved: boolean): { refused: BrowserRefusal; note: string };
  /** How long a page gets to settle after it was opened. */
  settleMs(): number;
  /** Splits the mission into steps and takes them, within its budget. It never fails. */
  automate(
    run: { mission: string; maxSteps: number | undefined; start: PageProbe },
    on: AutomatedPane,
  ): Promise<BrowserRun>;
}

export interface BrowserPlan {
  kind: 'click' | 'report' | 'fallback';
  index?: number;
  reason: string;
  note?: string;
  refused?: BrowserRefusal;
  telemetry: {
    choiceConfidence: number | null;
    reachable: number | null;
    relevance: number | null;
    relevanceLevel: number | null;
  };
  decision: { model: string | null; upstreamMs: number | null; elapsedMs: number | null } | null;
}

export interface BrowserRefusal {
  element: number;
  net: 'activation' | 'denylist' | 'redirect' | 'recheck';
  reason: string;
}

/** The one pane of an automated run. */
export interface AutomatedPane {
  probe(): Promise<PageProbe | null>;
  step(goal: string, signal?: AbortSignal): Promise<BrowserStep>;
  scroll(deltaY: number): Promise<void>;
  /** Keeps an entry on what was done. */
  ledger(entry: object): void;
}

export interface BrowserStep {
  plan: BrowserPlan;
  /** The page after the step. */
  probe: PageProbe;
  /** The link that was opened, and where that led; null when nothing was. */
  followed: { index: number; label: string; url: string | null } | null;
  /** A refused redirect has left the pane on another page. */
  moved: boolean;
  refused: BrowserRefusal | null;
  note: string | null;
}

export interface BrowserRun {
  runId: string;
  outcome: 'reached' | 'exhausted' | 'aborted' | 'refused' | 'blocked' | 'stuck';
  steps: { id: number; intent: string; attempts: number; verdict: string; acted: boolean; note: string | null }[];
  finalProbe: PageProbe | null;
  budget: { stepsUsed: number; actionsUsed: number; elapsedMs: number };
  ovix: { asks: number; model: string | null; upstreamMsTotal: number };
  refused: BrowserRefusal | null;
}
