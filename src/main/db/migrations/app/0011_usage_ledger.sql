-- Counts, model, price and time; never a prompt or an answer.
CREATE TABLE usage_events (
  id TEXT PRIMARY KEY NOT NULL,
  at INTEGER NOT NULL,
  thread_id TEXT REFERENCES threads (id) ON DELETE SET NULL,
  turn_id TEXT,
  model TEXT NOT NULL,
  input_tokens INTEGER NOT NULL DEFAULT 0,
  output_tokens INTEGER NOT NULL DEFAULT 0,
  cache_read_input_tokens INTEGER NOT NULL DEFAULT 0,
  cache_creation_input_tokens INTEGER NOT NULL DEFAULT 0,
  micro_usd INTEGER NOT NULL DEFAULT 0,
  source TEXT NOT NULL CHECK (source IN ('included', 'own_key'))
);
CREATE INDEX ix_usage_events_at ON usage_events (at DESC);
