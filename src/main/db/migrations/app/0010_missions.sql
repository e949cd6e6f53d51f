CREATE TABLE mission_runs (
  id TEXT PRIMARY KEY NOT NULL,
  conversation_id TEXT NOT NULL UNIQUE REFERENCES conversations (id) ON DELETE CASCADE,
  state TEXT NOT NULL DEFAULT 'running',
  spend_cap_micro_usd INTEGER,
  active_time_limit_ms INTEGER,
  active_ms INTEGER NOT NULL DEFAULT 0,
  spend_micro_usd INTEGER NOT NULL DEFAULT 0,
  segments INTEGER NOT NULL DEFAULT 0,
  wall_started_at INTEGER NOT NULL,
  wall_deadline_at INTEGER NOT NULL,
  ended_at INTEGER,
  ended_reason TEXT,
  last_checkpoint_json TEXT,
  CONSTRAINT ck_mission_runs_state CHECK (
    state IN (
      'running', 'needs_you', 'completed', 'completed_warnings',
      'partial_time', 'partial_spend', 'failed', 'stopped'
    )
  )
);
CREATE INDEX ix_mission_runs_state ON mission_runs (state, wall_deadline_at);

CREATE TABLE mission_segments (
  id TEXT PRIMARY KEY NOT NULL,
  run_id TEXT NOT NULL REFERENCES mission_runs (id) ON DELETE CASCADE,
  thread_id TEXT NOT NULL,
  turn_id TEXT NOT NULL,
  started_at INTEGER NOT NULL,
  ended_at INTEGER,
  active_ms INTEGER NOT NULL DEFAULT 0,
  spend_micro_usd INTEGER NOT NULL DEFAULT 0,
  checkpoint_json TEXT
);
CREATE INDEX ix_mission_segments_run ON mission_segments (run_id, started_at, id);

CREATE INDEX ix_saved_task_runs_conversation ON saved_task_runs (conversation_id, finished_at);
