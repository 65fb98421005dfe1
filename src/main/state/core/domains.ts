/**
 * The parts in which the state is saved: a change marks its own, and a save writes those that are marked.
 * `repository/rows.ts` names the tables of each; "meta" holds the settings and the few values beside them.
 */
export const ALL_STATE_DOMAINS = [
  'workspaces',
  'panes',
  'missions',
  'tasks',
  'boardColumns',
  'boardCards',
  'customSquads',
  'memory',
  'plugins',
  'bots',
  'botConversations',
  'botDelegations',
  'botSchedules',
  'webAccounts',
  'webLoginRequests',
  'meta',
] as const;
export type StateDomain = (typeof ALL_STATE_DOMAINS)[number];

/** Lists of which single rows are saved: they are long, or change many times a second. */
export type RowDomain = 'boardCards' | 'missions' | 'tasks' | 'panes' | 'botDelegations';

/**
 * Lists that are too long to be searched for changes: the window gets only those rows that a change names in `save`, and
 * takes all others as it has them.
 */
export const TOLD_LISTS = ['boardCards', 'boardColumns', 'botDelegations'] as const satisfies StateDomain[];
export type ToldList = (typeof TOLD_LISTS)[number];

/** What a save has to write: whole domains, or the rows with these ids. */
export type Dirty = ReadonlyMap<StateDomain, 'all' | ReadonlySet<string>>;
