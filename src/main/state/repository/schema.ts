import { chmodSync, closeSync, mkdirSync, openSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync, type DatabaseSyncOptions } from 'node:sqlite';

export const STATE_FILE = 'evu.db';

/** Made at every start, so that a file of any earlier version gets what it lacks. */
const TABLES = `
  PRAGMA journal_mode = WAL;
  CREATE TABLE IF NOT EXISTS workspaces (
    id TEXT PRIMARY KEY, path TEXT NOT NULL, name TEXT NOT NULL,
    created_at INTEGER NOT NULL, last_opened_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS panes (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS missions (
    id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, data TEXT NOT NULL,
    status TEXT NOT NULL, archived INTEGER NOT NULL, started_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS tasks (
    id TEXT PRIMARY KEY, mission_id TEXT NOT NULL, data TEXT NOT NULL, ord INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS board_columns (
    id TEXT PRIMARY KEY, mission_id TEXT NOT NULL, data TEXT NOT NULL, ord INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS board_cards (
    id TEXT PRIMARY KEY, mission_id TEXT NOT NULL, data TEXT NOT NULL, ord INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS mission_talk (mission_id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS mission_reports (mission_id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS mission_chat (
    mission_id TEXT NOT NULL, at INTEGER NOT NULL, data TEXT NOT NULL, PRIMARY KEY (mission_id, at)
  );
  CREATE TABLE IF NOT EXISTS custom_squads (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS memory (
    key TEXT PRIMARY KEY, value TEXT NOT NULL, scope TEXT NOT NULL, mission_id TEXT, updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS plugins (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS bots (id TEXT PRIMARY KEY, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS bot_grants (
    from_bot_id TEXT NOT NULL, to_bot_id TEXT NOT NULL, data TEXT NOT NULL, PRIMARY KEY (from_bot_id, to_bot_id)
  );
  CREATE TABLE IF NOT EXISTS bot_conversations (
    id TEXT PRIMARY KEY, bot_id TEXT NOT NULL, data TEXT NOT NULL, updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS bot_delegations (
    id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL, root_message_id TEXT NOT NULL, data TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS bot_schedules (
    id TEXT PRIMARY KEY, bot_id TEXT NOT NULL, data TEXT NOT NULL, created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS bot_harness (
    schedule_id TEXT PRIMARY KEY, bot_id TEXT NOT NULL, data TEXT NOT NULL, updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS bot_journeys (
    schedule_id TEXT PRIMARY KEY, bot_id TEXT NOT NULL, data TEXT NOT NULL, updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS bot_journey_entities (
    id TEXT PRIMARY KEY, schedule_id TEXT NOT NULL, key TEXT NOT NULL, data TEXT NOT NULL,
    updated_at INTEGER NOT NULL, UNIQUE (schedule_id, key)
  );
  CREATE TABLE IF NOT EXISTS bot_messages (
    id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL, bot_id TEXT NOT NULL, run_id TEXT NOT NULL,
    created_at INTEGER NOT NULL, ord INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS web_accounts (
    id TEXT PRIMARY KEY, site TEXT NOT NULL, data TEXT NOT NULL, created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS web_account_grants (
    bot_id TEXT NOT NULL, account_id TEXT NOT NULL, data TEXT NOT NULL, PRIMARY KEY (bot_id, account_id)
  );
  CREATE TABLE IF NOT EXISTS web_login_requests (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL, bot_id TEXT NOT NULL, data TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  -- What could not be read, word for word. Only the notes of a bot's schedule go with it.
  CREATE TABLE IF NOT EXISTS damaged_rows (
    "table" TEXT NOT NULL, key TEXT NOT NULL, text TEXT NOT NULL, reason TEXT NOT NULL, time INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_missions_ws ON missions (workspace_id);
  CREATE INDEX IF NOT EXISTS idx_tasks_mission ON tasks (mission_id);
  CREATE INDEX IF NOT EXISTS idx_bot_conversations_bot ON bot_conversations (bot_id);
  CREATE INDEX IF NOT EXISTS idx_bot_delegations_conv ON bot_delegations (conversation_id);
  CREATE INDEX IF NOT EXISTS idx_bot_messages_conv ON bot_messages (conversation_id, ord);
  CREATE INDEX IF NOT EXISTS idx_web_login_requests_account ON web_login_requests (account_id);
  CREATE INDEX IF NOT EXISTS idx_web_login_requests_bot ON web_login_requests (bot_id);
  DROP INDEX IF EXISTS idx_bot_messages_bot;
`;

/** Columns that came later. */
const ADDED_COLUMNS = {
  workspaces: {
    closed: 'INTEGER NOT NULL DEFAULT 0',
    skill_review_offered_at: 'INTEGER',
    figma_sources_json: 'TEXT',
    supabase_connections_json: 'TEXT',
    vercel_connections_json: 'TEXT',
    app_url: 'TEXT',
  },
  missions: { figma_source_ids_json: 'TEXT' },
  memory: { workspace_id: 'TEXT' },
};

export const IN_MEMORY = ':memory:';

/** Opens a file that only its owner can read, as SQLite's side files. When `prepare` fails, it is closed again. */
export const openPrivate = (
  file: string,
  options: DatabaseSyncOptions,
  prepare: (db: DatabaseSync) => void,
): DatabaseSync => {
  if (file !== IN_MEMORY) {
    closeSync(openSync(file, 'a', 0o600));
    chmodSync(file, 0o600); // made by a version that did not care
  }
  const db = new DatabaseSync(file, options);
  try {
    prepare(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
};

/** Opens the state file, and makes it when it is missing. */
export const openStateFile = (folder: string): DatabaseSync => {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return openPrivate(path.join(folder, STATE_FILE), {}, createTables);
};

export const createTables = (db: DatabaseSync): void => {
  db.exec(TABLES);
  for (const [table, columns] of Object.entries(ADDED_COLUMNS)) {
    const present = new Set(
      db
        .prepare(`PRAGMA table_info(${table})`)
        .all()
        .map(({ name }) => name),
    );
    for (const [column, type] of Object.entries(columns)) {
      if (!present.has(column)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
    }
  }
};

/** All of it or nothing. Every store on this connection uses it: a transaction left open by one breaks the others. */
export const transaction = <T>(db: DatabaseSync, change: () => T): T => {
  db.exec('BEGIN IMMEDIATE');
  try {
    const result = change();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK'); // a full disk has ended it already
    throw error;
  }
};

/**
 * Writes without holding the app until the disk has it. The next other write takes it there, too: only a power cut before
 * that can lose it.
 */
export const withoutDisk = (db: DatabaseSync, write: () => void): void => {
  db.exec('PRAGMA synchronous = NORMAL');
  try {
    write();
  } finally {
    db.exec('PRAGMA synchronous = FULL');
  }
};
