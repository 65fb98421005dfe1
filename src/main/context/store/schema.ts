/** The tables of `context.db`, version by version. */

export type FullText = { base: string; columns: Record<string, { from: string; weight: number }> };

/**
 * The four full-text indexes. They hold no copy of the text, and `tags` and `paths` are no columns of their base tables:
 * so only `rowid` and `bm25` can be selected from them, and "rebuild" fails.
 */
export const FULL_TEXT = {
  facts: {
    base: 'ctx_facts',
    columns: {
      subject: { from: 'subject', weight: 3 },
      statement: { from: 'statement', weight: 1 },
      tags: { from: 'tags_json', weight: 2 },
      paths: { from: 'paths_text', weight: 2 },
    },
  },
  episodes: {
    base: 'ctx_episodes',
    columns: {
      title: { from: 'title', weight: 3 },
      description: { from: 'description', weight: 1 },
      summary: { from: 'summary', weight: 1 },
      paths: { from: 'paths_text', weight: 2 },
    },
  },
  artifacts: {
    base: 'ctx_artifacts',
    columns: {
      title: { from: 'title', weight: 3 },
      body: { from: 'body', weight: 1 },
      paths: { from: 'paths_text', weight: 2 },
    },
  },
  blocks: {
    base: 'ctx_blocks',
    columns: { label: { from: 'label', weight: 3 }, value: { from: 'value', weight: 1 } },
  },
} satisfies Record<string, FullText>;

/** `INSERT OR REPLACE` fires no delete trigger: never use it on these base tables. */
const fullTextSchema = ({ base, columns }: FullText) => {
  const fts = `${base}_fts`;
  const names = Object.keys(columns).join(', ');
  const sources = Object.values(columns).map(({ from }) => from);
  const of = (row: string) => [`${row}.rowid`, ...sources.map((from) => `IFNULL(${row}.${from}, '')`)].join(', ');
  const add = `INSERT INTO ${fts} (rowid, ${names}) VALUES (${of('new')});`;
  const remove = `INSERT INTO ${fts} (${fts}, rowid, ${names}) VALUES ('delete', ${of('old')});`;
  return `
    CREATE VIRTUAL TABLE IF NOT EXISTS ${fts} USING fts5(
      ${names}, content='${base}', tokenize='porter unicode61 tokenchars ''_'''
    );
    CREATE TRIGGER IF NOT EXISTS ${base}_ai AFTER INSERT ON ${base} BEGIN ${add} END;
    CREATE TRIGGER IF NOT EXISTS ${base}_ad AFTER DELETE ON ${base} BEGIN ${remove} END;
    CREATE TRIGGER IF NOT EXISTS ${base}_au AFTER UPDATE OF ${sources.join(', ')} ON ${base} BEGIN ${remove} ${add} END;`;
};

const CONTEXT_SCHEMA_V1 = `
  CREATE TABLE IF NOT EXISTS ctx_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS ctx_workspaces (
    id TEXT PRIMARY KEY, path TEXT NOT NULL, last_seen_at INTEGER NOT NULL, file_graph_head TEXT, file_graph_at INTEGER
  );
  CREATE TABLE IF NOT EXISTS ctx_blocks (
    id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, mission_id TEXT, label TEXT NOT NULL, description TEXT NOT NULL,
    value TEXT NOT NULL, "limit" INTEGER NOT NULL, read_only INTEGER NOT NULL DEFAULT 0, source TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_ctx_blocks_key ON ctx_blocks (workspace_id, IFNULL(mission_id, ''), label);

  CREATE TABLE IF NOT EXISTS ctx_facts (
    id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, mission_id TEXT, kind TEXT NOT NULL, subject TEXT NOT NULL,
    statement TEXT NOT NULL, tags_json TEXT NOT NULL DEFAULT '[]', paths_text TEXT NOT NULL DEFAULT '',
    source TEXT NOT NULL, source_ref TEXT, pane_id TEXT, confidence REAL NOT NULL, pinned INTEGER NOT NULL DEFAULT 0,
    valid_from INTEGER NOT NULL, invalid_at INTEGER, superseded_by TEXT, created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_ws_kind ON ctx_facts (workspace_id, kind, invalid_at);
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_key ON ctx_facts (workspace_id, kind, subject, invalid_at);
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_mission ON ctx_facts (mission_id);
  -- The orders of the lists: sorting 100,000 facts takes over 300 ms, a page of these 0.5 ms.
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_recent ON ctx_facts (workspace_id, updated_at DESC, id);
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_pinned ON ctx_facts (workspace_id, pinned DESC, updated_at DESC, id)
    WHERE invalid_at IS NULL;
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_kind_pinned ON ctx_facts (workspace_id, kind, pinned DESC, updated_at DESC, id)
    WHERE invalid_at IS NULL;
  CREATE TABLE IF NOT EXISTS ctx_fact_files (
    fact_id TEXT NOT NULL REFERENCES ctx_facts (id) ON DELETE CASCADE, path TEXT NOT NULL, blob_hash TEXT,
    PRIMARY KEY (fact_id, path)
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_fact_files_path ON ctx_fact_files (path);

  CREATE TABLE IF NOT EXISTS ctx_episodes (
    id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, mission_id TEXT NOT NULL, kind TEXT NOT NULL, card_id TEXT,
    task_id TEXT, title TEXT NOT NULL, description TEXT NOT NULL DEFAULT '', column_role TEXT, assignee_pane_id TEXT,
    adapter TEXT, model TEXT, outcome TEXT NOT NULL, qa_round_trips INTEGER NOT NULL DEFAULT 0,
    blocked_count INTEGER NOT NULL DEFAULT 0, paths_text TEXT NOT NULL DEFAULT '', cost_usd REAL NOT NULL DEFAULT 0,
    requests INTEGER NOT NULL DEFAULT 0, context_peak INTEGER NOT NULL DEFAULT 0, started_at INTEGER NOT NULL,
    finished_at INTEGER, last_report TEXT, summary TEXT, updated_at INTEGER NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_ctx_episodes_card ON ctx_episodes (mission_id, IFNULL(card_id, ''), kind);
  CREATE INDEX IF NOT EXISTS idx_ctx_episodes_ws ON ctx_episodes (workspace_id, outcome);
  CREATE INDEX IF NOT EXISTS idx_ctx_episodes_pane ON ctx_episodes (assignee_pane_id);
  CREATE TABLE IF NOT EXISTS ctx_episode_files (
    episode_id TEXT NOT NULL REFERENCES ctx_episodes (id) ON DELETE CASCADE, path TEXT NOT NULL, mode TEXT NOT NULL,
    PRIMARY KEY (episode_id, path)
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_episode_files_path ON ctx_episode_files (path);

  CREATE TABLE IF NOT EXISTS ctx_artifacts (
    id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, mission_id TEXT NOT NULL, card_id TEXT, kind TEXT NOT NULL,
    title TEXT NOT NULL, body TEXT NOT NULL, truncated INTEGER NOT NULL DEFAULT 0, paths_text TEXT NOT NULL DEFAULT '',
    path TEXT, mime_type TEXT, source TEXT NOT NULL, created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_artifacts_card ON ctx_artifacts (card_id, kind);
  CREATE INDEX IF NOT EXISTS idx_ctx_artifacts_mission ON ctx_artifacts (mission_id);

  CREATE TABLE IF NOT EXISTS ctx_file_graph (
    workspace_id TEXT NOT NULL, src TEXT NOT NULL, dst TEXT NOT NULL, kind TEXT NOT NULL, weight REAL NOT NULL,
    PRIMARY KEY (workspace_id, src, dst, kind)
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_file_graph_dst ON ctx_file_graph (workspace_id, dst);
  CREATE TABLE IF NOT EXISTS ctx_files (
    workspace_id TEXT NOT NULL, path TEXT NOT NULL, size INTEGER NOT NULL, language TEXT, blob_hash TEXT,
    seen_at INTEGER NOT NULL, PRIMARY KEY (workspace_id, path)
  );

  CREATE TABLE IF NOT EXISTS ctx_briefings (
    id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, mission_id TEXT NOT NULL, card_id TEXT, pane_id TEXT,
    request_json TEXT NOT NULL, text TEXT NOT NULL, tokens_estimate INTEGER NOT NULL, sections_json TEXT NOT NULL,
    sources_json TEXT NOT NULL, omitted_json TEXT NOT NULL, warnings_json TEXT NOT NULL,
    measured_context_tokens INTEGER, created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_briefings_mission ON ctx_briefings (mission_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_ctx_briefings_pane ON ctx_briefings (pane_id);
  CREATE TABLE IF NOT EXISTS ctx_recycles (
    id TEXT PRIMARY KEY, mission_id TEXT NOT NULL, at INTEGER NOT NULL, context_tokens INTEGER NOT NULL,
    "limit" INTEGER NOT NULL, brief_text TEXT NOT NULL, brief_tokens INTEGER NOT NULL, outcome TEXT NOT NULL, reason TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_recycles_mission ON ctx_recycles (mission_id, at);
  CREATE TABLE IF NOT EXISTS ctx_pilot_budget (
    pane_id TEXT PRIMARY KEY, chars_used INTEGER NOT NULL DEFAULT 0, updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS ctx_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT, at INTEGER NOT NULL, kind TEXT NOT NULL, workspace_id TEXT, mission_id TEXT,
    detail TEXT NOT NULL, hits INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_events_kind ON ctx_events (kind, at);
  ${Object.values(FULL_TEXT).map(fullTextSchema).join('')}
`;

const CONTEXT_SCHEMA_V2 = `
  CREATE TABLE IF NOT EXISTS ctx_retrieval_stats (
    source TEXT NOT NULL, corpus_bucket TEXT NOT NULL, total INTEGER NOT NULL DEFAULT 0,
    empty INTEGER NOT NULL DEFAULT 0, underfilled INTEGER NOT NULL DEFAULT 0, stale_dropped INTEGER NOT NULL DEFAULT 0,
    score_hist_json TEXT NOT NULL DEFAULT '[0,0,0,0,0,0,0,0,0,0]', updated_at INTEGER NOT NULL,
    PRIMARY KEY (source, corpus_bucket)
  );
`;

const CONTEXT_SCHEMA_V3 = `
  CREATE TABLE IF NOT EXISTS ctx_retrieval_missions (
    mission_id TEXT PRIMARY KEY, workspace_id TEXT NOT NULL, first_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_ctx_retrieval_missions_ws ON ctx_retrieval_missions (workspace_id);
  CREATE TABLE IF NOT EXISTS ctx_vector_stats (
    counter TEXT PRIMARY KEY, value INTEGER NOT NULL DEFAULT 0, updated_at INTEGER NOT NULL
  );
`;

/** Each brings a file from the version of its place to the next. */
export const CONTEXT_MIGRATIONS = [CONTEXT_SCHEMA_V1, CONTEXT_SCHEMA_V2, CONTEXT_SCHEMA_V3];
export const CONTEXT_SCHEMA_VERSION = CONTEXT_MIGRATIONS.length;

/** What came later and changes no record: an earlier build can go on with such a file. */
export const ADDED_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_struck_out ON ctx_facts (workspace_id, kind, updated_at DESC, id)
    WHERE invalid_at IS NOT NULL AND superseded_by IS NULL;
  CREATE INDEX IF NOT EXISTS idx_ctx_facts_statement ON ctx_facts (statement, workspace_id, kind);
`;
