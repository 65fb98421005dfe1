import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';

/** The keys of the snapshot that one save writes together. */
const DOMAIN_KEYS = {
  workspaces: ['workspaces'],
  panes: ['panes'],
  missions: ['missions'],
  tasks: ['tasks'],
  boardColumns: ['boardColumns'],
  boardCards: ['boardCards'],
  customSquads: ['customSquads'],
  memory: ['memory'],
  plugins: ['plugins'],
  bots: ['bots', 'botGrants'],
  botConversations: ['botConversations'],
  botDelegations: ['botDelegations'],
  botSchedules: ['botSchedules'],
  webAccounts: ['webAccounts', 'webAccountGrants'],
  webLoginRequests: ['webLoginRequests'],
  meta: ['settings', 'activeWorkspaceId', 'onboarded', 'closedPanes'],
} as const satisfies Record<string, readonly (keyof AppSnapshot)[]>;

export type StateDomain = keyof typeof DOMAIN_KEYS;
export const ALL_STATE_DOMAINS = Object.keys(DOMAIN_KEYS) as StateDomain[];

/** Lists of which single rows are saved: they are long, or change many times a second. */
export type RowDomain = 'boardCards' | 'missions' | 'tasks' | 'panes' | 'botDelegations';

/** What a save has to write: whole domains, or the rows with these ids. */
export type Dirty = ReadonlyMap<StateDomain, 'all' | ReadonlySet<string>>;
