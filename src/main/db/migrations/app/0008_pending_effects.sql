CREATE TABLE pending_effects (
  id TEXT PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL REFERENCES threads (id) ON DELETE CASCADE,
  turn_id TEXT NOT NULL,
  call_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  presented_json TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  expires_at INTEGER NOT NULL,
  state TEXT NOT NULL DEFAULT 'held',
  resolved_at INTEGER,
  resolution_reason TEXT,
  CONSTRAINT ck_pending_effects_kind CHECK (kind IN ('command', 'fileChange', 'connector', 'browser')),
  CONSTRAINT ck_pending_effects_state CHECK (
    state IN ('held', 'consumed', 'declined', 'invalidated', 'cancelled')
  )
);
CREATE INDEX ix_pending_effects_state ON pending_effects (state, created_at, id);
CREATE INDEX ix_pending_effects_thread ON pending_effects (thread_id, state);
