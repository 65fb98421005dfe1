/** The runs in which a bot is acting on this computer. */
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import { create } from 'zustand';

export type DesktopTrailEntry = Extract<BotEvent, { type: 'desktop.activity' }>;

export interface DesktopRun {
  runId: string;
  botId: string;
  /** 0 while the first action is under way. */
  count: number;
  last: Pick<DesktopStrip, 'action' | 'target' | 'via' | 'ok' | 'waits'> & { at: number };
  /** The latest actions, oldest first. */
  trail: DesktopTrailEntry[];
  stopping: boolean;
}

/** In the order in which they first acted. */
type Runs = ReadonlyMap<string, DesktopRun>;

const DESKTOP_IDLE_MS = 60_000;
const TRAIL_LENGTH = 12;

const without = (runs: Runs, isOver: (run: DesktopRun) => boolean): Runs => {
  const left = [...runs].filter(([, run]) => !isOver(run));
  return left.length === runs.size ? runs : new Map(left);
};

const applyDesktopEvent = (runs: Runs, event: BotEvent): Runs => {
  if (event.type === 'run.finished') return without(runs, ({ runId }) => runId === event.runId);
  if (event.type !== 'desktop.activity') return runs;
  const { runId, botId } = event;
  const run = runs.get(runId) ?? { runId, botId, count: 0, trail: [], stopping: false };
  const trail = [...run.trail, event].slice(-TRAIL_LENGTH);
  return new Map(runs).set(runId, { ...run, count: run.count + 1, last: event, trail });
};

export const useDesktopControl = create<{ runs: Runs }>(() => ({ runs: new Map() }));

const change = (next: (runs: Runs) => Runs) => useDesktopControl.setState(({ runs }) => ({ runs: next(runs) }));

export const apply = (event: BotEvent) => change((runs) => applyDesktopEvent(runs, event));

/** An action begins. The person can stop it here from the first letter of a text on. */
export const begin = ({ runId, botId, ...action }: DesktopStrip) =>
  change((runs) => {
    const run = runs.get(runId) ?? { runId, botId, count: 0, trail: [], stopping: false };
    return new Map(runs).set(runId, { ...run, last: { ...action, at: Date.now() } });
  });

/** Not while an action is under way: a long text takes more than a minute. */
export const expire = (now: number) =>
  change((runs) => without(runs, ({ last }) => last.ok !== null && now - last.at > DESKTOP_IDLE_MS));

/** The row stays until the run has really ended. */
export const stopControl = (runId: string) => {
  change((runs) => {
    const run = runs.get(runId);
    return run ? new Map(runs).set(runId, { ...run, stopping: true }) : runs;
  });
  evu.bots.cancel(runId).catch(() => {}); // it may have ended by itself
};
