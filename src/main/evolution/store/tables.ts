/** `data` holds the whole record; the other columns repeat what it is found and ordered by. No row is ever deleted. */
export const EVOLUTION_TABLES = `
  CREATE TABLE IF NOT EXISTS evolution_lineages (
    agent_id TEXT PRIMARY KEY, updated_at INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_versions (
    id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, created_at INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_executions (
    id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, version_id TEXT NOT NULL, pane_id TEXT NOT NULL, card_id TEXT,
    mission_id TEXT, started_at INTEGER NOT NULL, open INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_events (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE, agent_id TEXT, candidate_id TEXT,
    at INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_hypotheses (id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS evolution_candidates (
    id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, created_at INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_benchmarks (id TEXT PRIMARY KEY, candidate_id TEXT NOT NULL, data TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS evolution_decisions (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE, candidate_id TEXT, agent_id TEXT NOT NULL,
    at INTEGER NOT NULL, data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_memories (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT NOT NULL UNIQUE, agent_id TEXT NOT NULL, at INTEGER NOT NULL,
    data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_evaluations (
    id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, version_id TEXT NOT NULL, created_at INTEGER NOT NULL,
    data TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS evolution_deliveries (
    pane_id TEXT PRIMARY KEY, version_id TEXT NOT NULL, at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_evolution_versions_agent ON evolution_versions (agent_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_evolution_executions_agent ON evolution_executions (agent_id, started_at);
  CREATE INDEX IF NOT EXISTS idx_evolution_executions_version ON evolution_executions (version_id, started_at);
  CREATE INDEX IF NOT EXISTS idx_evolution_executions_open ON evolution_executions (open);
  CREATE INDEX IF NOT EXISTS idx_evolution_executions_pane ON evolution_executions (pane_id, started_at);
  -- The newest of all agents: 1 ms with it, 170 ms without, among 50,000.
  CREATE INDEX IF NOT EXISTS idx_evolution_executions_started ON evolution_executions (started_at);
  CREATE INDEX IF NOT EXISTS idx_evolution_events_agent ON evolution_events (agent_id, at);
  CREATE INDEX IF NOT EXISTS idx_evolution_events_at ON evolution_events (at);
  CREATE INDEX IF NOT EXISTS idx_evolution_candidates_agent ON evolution_candidates (agent_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_evolution_benchmarks_candidate ON evolution_benchmarks (candidate_id);
  CREATE INDEX IF NOT EXISTS idx_evolution_decisions_candidate ON evolution_decisions (candidate_id);
  CREATE INDEX IF NOT EXISTS idx_evolution_memories_agent ON evolution_memories (agent_id);
  CREATE INDEX IF NOT EXISTS idx_evolution_evaluations_version ON evolution_evaluations (version_id, created_at);
`;
