import { z } from 'zod';
import { count, epochMs } from '../schema.ts';
import { AdapterId, Effort } from './adapter.ts';

export const PaneStatus = z.enum([
  'starting',
  'idle', // ready for a prompt
  'thinking',
  'tool_use',
  'waiting_for_input', // a menu, a question or a password prompt of its program holds it
  'done',
  'error',
]);
export type PaneStatus = z.infer<typeof PaneStatus>;

/** In mid-turn, and waits for nobody. */
export const isWorking = (status: PaneStatus): boolean => status === 'thinking' || status === 'tool_use';

/** A terminal's, on both sides, until the one on the screen tells its own. */
export const START_SIZE = { cols: 120, rows: 30 };

/** The service that runs a pane. */
export const PaneEngine = z.enum([
  'real', // a pseudo-terminal
  'mock', // plays a script
  'maestro', // echoes a mission's maestro
  'browser',
  'halvek', // echoes the assistant
]);
export type PaneEngine = z.infer<typeof PaneEngine>;

export const PaneMetrics = z.object({
  inputTokens: count(),
  outputTokens: count(),
  cacheRead: count(), // tokens read from the model's prompt cache
  cacheWrite: count(),
  usd: z.number().min(0),
  isEstimated: z.literal(true).optional(), // `usd` holds tokens of a model whose price is not known
  turns: count(), // completed ones only
  contextTokens: count().default(0), // the context window of the last request
  contextPeak: count().default(0),
  requests: count().default(0), // all requests to the model
  credits: z.number().min(0).optional(), // the cost of "evu" panes, whose `usd` stays 0
});
export type PaneMetrics = z.infer<typeof PaneMetrics>;

/** The tokens that all its requests have re-read. A program that has begun anew carries nothing yet, unlike those before. */
export const carriedTokens = ({ contextTokens, contextPeak, requests }: PaneMetrics): number =>
  (contextTokens || contextPeak) * requests;

export const emptyMetrics = (): PaneMetrics => ({
  inputTokens: 0,
  outputTokens: 0,
  cacheRead: 0,
  cacheWrite: 0,
  usd: 0,
  turns: 0,
  contextTokens: 0,
  contextPeak: 0,
  requests: 0,
});

/** One pane of the cockpit. */
export const Pane = z.object({
  id: z.string(),
  workspaceId: z.string(),
  missionId: z.string().nullable(), // whose costs it adds to; null: a pane of its own
  byPerson: z.boolean().default(false), // they have opened it for themselves, and no agent or mission has
  label: z.string(), // such as "pane-811"
  index: z.int().min(1), // its place in the list, counted from 1
  adapter: AdapterId,
  engine: PaneEngine,
  agentId: z.string().nullable(), // an agent of the catalogue
  agentLabel: z.string().nullable(), // the text of its badge
  model: z.string(),
  effort: Effort,
  cwd: z.string(),
  worktree: z.string().nullable(), // null: it works in `cwd`
  status: PaneStatus,
  metrics: PaneMetrics, // `usageBase` plus the CLI session that runs now
  usageBase: PaneMetrics.optional(), // what earlier CLI sessions of the pane spent
  resumedUsage: PaneMetrics.optional(), // what the present session had spent before the pane went over to it
  bypassPermissions: z.boolean(),
  sessionId: z.string().nullable().default(null), // the CLI's session, resumed after a restart
  webAccountId: z.string().nullable().default(null), // whose browser profile a browser pane uses
  createdAt: epochMs(),
  closedAt: epochMs().nullable(),
});
export type Pane = z.infer<typeof Pane>;

/** Whether it is the person's own: the agents of a mission may look at it, and use or close it only when they ask for that. */
export const isPersonsOwn = ({ missionId, byPerson }: Pick<Pane, 'missionId' | 'byPerson'>): boolean =>
  byPerson || missionId === null;

/** Whether it works for the mission, whose maestro gives it work, hears of it and closes it. */
export const isExecutorOf = (
  pane: Pick<Pane, 'missionId' | 'byPerson' | 'engine' | 'closedAt'>,
  missionId: string | null,
): boolean =>
  pane.missionId === missionId && !isPersonsOwn(pane) && pane.engine !== 'maestro' && pane.closedAt === null;

/**
 * What the panes of one model have used that are closed, and the turns of bots, which have no pane. Its context is the mean of
 * a request.
 */
export const ClosedPanes = Pane.pick({ adapter: true, engine: true, model: true, metrics: true });
export type ClosedPanes = z.infer<typeof ClosedPanes>;
