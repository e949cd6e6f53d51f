CREATE TABLE queued_turns (
  id TEXT PRIMARY KEY NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  thread_id TEXT NOT NULL REFERENCES threads (id) ON DELETE CASCADE,
  client_message_id TEXT NOT NULL,
  parts TEXT NOT NULL,
  model_alias TEXT,
  effort TEXT,
  source TEXT NOT NULL DEFAULT 'human',
  created_at INTEGER NOT NULL,
  CONSTRAINT ck_queued_turns_alias CHECK (model_alias IN ('lite', 'auto', 'pro')),
  CONSTRAINT ck_queued_turns_effort CHECK (effort IN ('low', 'medium', 'high', 'xhigh')),
  CONSTRAINT ck_queued_turns_source CHECK (source IN ('human', 'manager'))
);
CREATE UNIQUE INDEX ux_queued_turns_client_message ON queued_turns (client_message_id);
CREATE INDEX ix_queued_turns_thread_created ON queued_turns (thread_id, created_at, id);
