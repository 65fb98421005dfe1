import type { PageProbe } from '../page/contract.ts';

/** Chooses the next step on a page with the decision service, and lets none pass that looks irreversible. */
export interface BrowserPilot {
  /** Without a usable answer the plan is a "fallback": the maestro goes on by itself. */
  plan(step: StepRequest): Promise<BrowserPlan>;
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

export interface StepRequest {
  goal: string;
  probe: PageProbe;
  history: readonly string[];
  signal?: AbortSignal | undefined;
}

export interface BrowserPlan {
  kind: 'click' | 'report' | 'fallback';
  index?: number;
  reason: string;
  note?: string;
  refused?: BrowserRefusal;
  telemetry: {
    actionKind: string | null;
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
  /** `requireTime` is asked right before the page is touched, as the person may keep it waiting: it throws when the run is over. */
  step(goal: string, requireTime: () => void): Promise<BrowserStep>;
  scroll(deltaY: number, requireTime: () => void): Promise<void>;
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
