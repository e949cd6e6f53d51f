CREATE TABLE saved_tasks (
  id TEXT PRIMARY KEY NOT NULL,
  source_conversation_id TEXT REFERENCES conversations (id) ON DELETE SET NULL,
  title TEXT NOT NULL,
  instruction TEXT NOT NULL,
  workspace_path TEXT,
  web_enabled INTEGER NOT NULL DEFAULT 0,
  model_alias TEXT,
  schedule TEXT NOT NULL DEFAULT 'manual',
  schedule_hour INTEGER,
  schedule_minute INTEGER,
  schedule_weekday INTEGER,
  state TEXT NOT NULL DEFAULT 'enabled',
  next_run_at INTEGER,
  last_run_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT ck_saved_tasks_alias CHECK (model_alias IN ('lite', 'auto', 'pro')),
  CONSTRAINT ck_saved_tasks_schedule CHECK (schedule IN ('manual', 'daily', 'weekly')),
  CONSTRAINT ck_saved_tasks_state CHECK (state IN ('enabled', 'paused')),
  CONSTRAINT ck_saved_tasks_time CHECK (
    schedule = 'manual' OR (schedule_hour BETWEEN 0 AND 23 AND schedule_minute BETWEEN 0 AND 59)
  ),
  CONSTRAINT ck_saved_tasks_weekday CHECK (schedule <> 'weekly' OR schedule_weekday BETWEEN 0 AND 6)
);
CREATE INDEX ix_saved_tasks_due ON saved_tasks (state, next_run_at);
CREATE INDEX ix_saved_tasks_source ON saved_tasks (source_conversation_id);

-- Claiming an occurrence is an insert: the unique index keeps a relaunch from firing it a second time.
CREATE TABLE saved_task_runs (
  id TEXT PRIMARY KEY NOT NULL,
  saved_task_id TEXT NOT NULL REFERENCES saved_tasks (id) ON DELETE CASCADE,
  conversation_id TEXT REFERENCES conversations (id) ON DELETE SET NULL,
  scheduled_for INTEGER NOT NULL,
  claimed_at INTEGER NOT NULL,
  started_at INTEGER,
  finished_at INTEGER,
  outcome TEXT,
  error TEXT,
  CONSTRAINT ck_saved_task_runs_outcome CHECK (outcome IN ('completed', 'failed', 'interrupted', 'skipped'))
);
CREATE UNIQUE INDEX ux_saved_task_runs_occurrence ON saved_task_runs (saved_task_id, scheduled_for);
CREATE INDEX ix_saved_task_runs_recent ON saved_task_runs (saved_task_id, scheduled_for DESC);
