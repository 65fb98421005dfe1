/** Which table holds which list of the snapshot, and how a record becomes a row and back. */
import type { SQLInputValue, SQLOutputValue } from 'node:sqlite';
import { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { Bot } from '@halvek/shared/domain/bot/bot';
import { BotConversation } from '@halvek/shared/domain/bot/conversation';
import { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { BotDelegationGrant } from '@halvek/shared/domain/bot/grant';
import { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import { MemoryEntry } from '@halvek/shared/domain/memory';
import { Mission } from '@halvek/shared/domain/mission';
import { Pane } from '@halvek/shared/domain/pane';
import { InstalledPlugin } from '@halvek/shared/domain/plugin';
import { mapPluginSecrets, mapWorkspaceSecrets } from '@halvek/shared/domain/secrets';
import { Squad } from '@halvek/shared/domain/squad';
import { Task } from '@halvek/shared/domain/task';
import { WebAccount, WebAccountGrant } from '@halvek/shared/domain/web/account';
import { WebLoginRequest } from '@halvek/shared/domain/web/login';
import { Workspace } from '@halvek/shared/domain/workspace';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { z } from 'zod';
import type { StateDomain } from '../core/domains.ts';

export type Row = Record<string, SQLOutputValue>;
type Cells = Record<string, SQLInputValue>;
type ChangeSecret = (secret: string, place: string) => string;
type Lists = { [K in keyof AppSnapshot as AppSnapshot[K] extends unknown[] ? K : never]: AppSnapshot[K] };

interface TableOf<Record> {
  list: keyof Lists;
  name: string;
  record: z.ZodType<Record>;
  /** All columns, in the order in which they are written. */
  cells(record: Record): Cells;
  key: string[];
  /** Sort terms, each with a comma after it; rows that are equal in them keep the order in which they came. */
  order: string;
  /** The record before it is checked. Throws when the row holds no JSON. */
  read(row: Row, readList: <Item>(column: string, item: z.ZodType<Item>) => Item[]): unknown;
  secrets?(record: Record, change: ChangeSecret): Record;
}
// Tables stand together in lists, where each gets only records of its own.
// eslint-disable-next-line typescript/no-explicit-any
export type Table = TableOf<any>;

const table = <K extends keyof Lists>(
  list: K,
  name: string,
  record: z.ZodType<Lists[K][number]>,
  cells: (record: Lists[K][number]) => Cells,
  more: Partial<TableOf<Lists[K][number]>> = {},
): Table => ({
  list,
  name,
  record,
  cells: (value: Lists[K][number]) => ({ ...cells(value), data: JSON.stringify(value) }),
  key: ['id'],
  order: '',
  read: ({ data }: Row) => JSON.parse(String(data)),
  ...more,
});

const listCell = (items: readonly unknown[]) => (items.length > 0 ? JSON.stringify(items) : null);

const workspaces = table('workspaces', 'workspaces', Workspace, () => ({}), {
  cells: (workspace) => ({
    id: workspace.id,
    path: workspace.path,
    name: workspace.name,
    created_at: workspace.createdAt,
    last_opened_at: workspace.lastOpenedAt,
    closed: workspace.closed ? 1 : 0,
    skill_review_offered_at: workspace.skillReviewOfferedAt,
    figma_sources_json: listCell(workspace.figmaSources),
    supabase_connections_json: listCell(workspace.supabaseConnections),
    vercel_connections_json: listCell(workspace.vercelConnections),
    app_url: workspace.appUrl || null,
  }),
  read: (row, readList) => ({
    id: row.id,
    path: row.path,
    name: row.name,
    createdAt: row.created_at,
    lastOpenedAt: row.last_opened_at,
    ...(row.closed === 1 && { closed: true }),
    skillReviewOfferedAt: row.skill_review_offered_at,
    figmaSources: readList('figma_sources_json', FigmaSource),
    supabaseConnections: readList('supabase_connections_json', SupabaseConnection),
    vercelConnections: readList('vercel_connections_json', VercelConnection),
    ...(row.app_url && { appUrl: row.app_url }),
  }),
  secrets: mapWorkspaceSecrets,
});

const missions = table(
  'missions',
  'missions',
  Mission,
  (mission) => ({
    id: mission.id,
    workspace_id: mission.workspaceId,
    status: mission.status,
    archived: mission.archived ? 1 : 0,
    started_at: mission.startedAt,
    figma_source_ids_json: listCell(mission.figmaSourceIds),
  }),
  {
    order: 'started_at DESC,',
    read: ({ data }, readList) => ({
      ...JSON.parse(String(data)),
      figmaSourceIds: readList('figma_source_ids_json', z.string()),
    }),
  },
);

/** Between a workspace's id and the key of its note: the table's own key was made when all workspaces shared one. */
const KEY_SEPARATOR = '\u001f';

const memory = table('memory', 'memory', MemoryEntry, () => ({}), {
  key: ['key'],
  cells: (entry) => ({
    key: [entry.workspaceId, entry.key].filter((part) => part !== undefined).join(KEY_SEPARATOR),
    value: entry.value,
    scope: entry.scope,
    mission_id: entry.missionId,
    workspace_id: entry.workspaceId ?? null,
    updated_at: entry.updatedAt,
  }),
  read(row) {
    const key = String(row.key);
    const [owner] = key.split(KEY_SEPARATOR, 1); // an earlier version that has saved the file since leaves it in the key only
    const workspaceId = row.workspace_id ?? (owner === key ? null : owner);
    return {
      key: workspaceId ? key.slice(String(workspaceId).length + KEY_SEPARATOR.length) : key,
      value: row.value,
      scope: row.scope,
      missionId: row.mission_id,
      ...(workspaceId && { workspaceId }),
      updatedAt: row.updated_at,
    };
  },
});

const ofMission = ({ id, missionId, order }: Task | BoardColumn | BoardCard) => ({
  id,
  mission_id: missionId,
  ord: order,
});
const byPlace = { order: 'ord,' };
const oldestFirst = { order: 'created_at,' };

export const botsTable = table('bots', 'bots', Bot, ({ id }) => ({ id }));
export const botGrantsTable = table(
  'botGrants',
  'bot_grants',
  BotDelegationGrant,
  ({ fromBotId, toBotId }) => ({ from_bot_id: fromBotId, to_bot_id: toBotId }),
  { key: ['from_bot_id', 'to_bot_id'] },
);

/** The tables that a save of each domain writes. */
export const TABLES: Record<Exclude<StateDomain, 'meta'>, Table[]> = {
  workspaces: [workspaces],
  panes: [table('panes', 'panes', Pane, ({ id }) => ({ id }))],
  missions: [missions],
  tasks: [table('tasks', 'tasks', Task, ofMission, byPlace)],
  boardColumns: [table('boardColumns', 'board_columns', BoardColumn, ofMission, byPlace)],
  boardCards: [table('boardCards', 'board_cards', BoardCard, ofMission, byPlace)],
  customSquads: [table('customSquads', 'custom_squads', Squad, ({ id }) => ({ id }))],
  plugins: [
    table('plugins', 'plugins', InstalledPlugin, ({ pluginId }) => ({ id: pluginId }), { secrets: mapPluginSecrets }),
  ],
  bots: [botsTable, botGrantsTable],
  botConversations: [
    table(
      'botConversations',
      'bot_conversations',
      BotConversation,
      ({ id, botId, updatedAt }) => ({ id, bot_id: botId, updated_at: updatedAt }),
      { order: 'updated_at DESC,' },
    ),
  ],
  botDelegations: [
    table(
      'botDelegations',
      'bot_delegations',
      BotDelegation,
      ({ id, conversationId, rootMessageId, createdAt }) => ({
        id,
        conversation_id: conversationId,
        root_message_id: rootMessageId,
        created_at: createdAt,
      }),
      oldestFirst,
    ),
  ],
  botSchedules: [
    table(
      'botSchedules',
      'bot_schedules',
      BotSchedule,
      ({ id, botId, createdAt }) => ({ id, bot_id: botId, created_at: createdAt }),
      oldestFirst,
    ),
  ],
  webAccounts: [
    table(
      'webAccounts',
      'web_accounts',
      WebAccount,
      ({ id, site, createdAt }) => ({ id, site, created_at: createdAt }),
      oldestFirst,
    ),
    table(
      'webAccountGrants',
      'web_account_grants',
      WebAccountGrant,
      ({ botId, accountId }) => ({ bot_id: botId, account_id: accountId }),
      { key: ['bot_id', 'account_id'] },
    ),
  ],
  webLoginRequests: [
    table(
      'webLoginRequests',
      'web_login_requests',
      WebLoginRequest,
      ({ id, accountId, botId, createdAt }) => ({ id, account_id: accountId, bot_id: botId, created_at: createdAt }),
      oldestFirst,
    ),
  ],
  memory: [memory],
};
export const ALL_TABLES = Object.values(TABLES).flat();

/** The value of a JSON text; undefined when it is none. */
export const parseStored = (text: unknown): unknown => {
  try {
    return JSON.parse(String(text));
  } catch {
    return undefined;
  }
};

/** The record in a JSON text, or null when it is not a valid one. */
export const parseRow = <T>(record: z.ZodType<T>, text: unknown): T | null =>
  record.safeParse(parseStored(text)).data ?? null;

/** The list in a cell, or null when it is not a valid one. */
export const parseJsonArray = <Item>(text: unknown, item: z.ZodType<Item>): Item[] | null =>
  typeof text === 'string' && text !== '' ? parseRow(z.array(item), text) : [];
