-- SQLite cannot change a CHECK in place. Runs with foreign keys off: dropping the old table would
-- otherwise delete every run.
CREATE TABLE saved_tasks_new (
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
  CONSTRAINT ck_saved_tasks_schedule CHECK (schedule IN ('manual', 'hourly', 'daily', 'weekdays', 'weekly')),
  CONSTRAINT ck_saved_tasks_state CHECK (state IN ('enabled', 'paused')),
  CONSTRAINT ck_saved_tasks_time CHECK (
    schedule = 'manual'
    OR (schedule_minute BETWEEN 0 AND 59 AND (schedule = 'hourly' OR schedule_hour BETWEEN 0 AND 23))
  ),
  CONSTRAINT ck_saved_tasks_weekday CHECK (schedule <> 'weekly' OR schedule_weekday BETWEEN 0 AND 6)
);
INSERT INTO saved_tasks_new SELECT * FROM saved_tasks;
DROP TABLE saved_tasks;
ALTER TABLE saved_tasks_new RENAME TO saved_tasks;
CREATE INDEX ix_saved_tasks_due ON saved_tasks (state, next_run_at);
CREATE INDEX ix_saved_tasks_source ON saved_tasks (source_conversation_id);
