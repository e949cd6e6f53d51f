-- Foreign keys cannot point into another file: this mirrors what the tables below need of entities.sqlite.
CREATE TABLE entity_refs (
  id TEXT PRIMARY KEY NOT NULL,
  kind TEXT NOT NULL,
  display_name TEXT NOT NULL,
  deleted_at INTEGER,
  synced_at INTEGER NOT NULL,
  CONSTRAINT ck_entity_refs_kind CHECK (kind IN ('agent', 'person'))
);
CREATE INDEX ix_entity_refs_kind ON entity_refs (kind, deleted_at);

CREATE TABLE projects (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  icon TEXT NOT NULL DEFAULT 'folder',
  color TEXT NOT NULL DEFAULT 'gray',
  cwd TEXT NOT NULL,
  starred_at INTEGER,
  archived_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX ux_projects_cwd ON projects (cwd);
CREATE INDEX ix_projects_archived ON projects (archived_at, updated_at);

CREATE TABLE conversations (
  id TEXT PRIMARY KEY NOT NULL,
  created_by_entity_id TEXT NOT NULL REFERENCES entity_refs (id),
  organization_id TEXT,
  title TEXT,
  summary TEXT,
  project_id TEXT REFERENCES projects (id) ON DELETE SET NULL,
  forked_from_message_id TEXT,
  model_alias TEXT,
  effort TEXT,
  service_tier TEXT,
  spend_cap_micro_usd INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  last_turn_completed_at INTEGER,
  archived_at INTEGER,
  CONSTRAINT ck_conversations_alias CHECK (model_alias IN ('lite', 'auto', 'pro'))
);
CREATE INDEX ix_conversations_updated ON conversations (archived_at, updated_at);
CREATE INDEX ix_conversations_project ON conversations (project_id, updated_at);

CREATE TABLE threads (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT,
  kind TEXT NOT NULL DEFAULT 'user',
  path TEXT NOT NULL,
  project_id TEXT REFERENCES projects (id) ON DELETE SET NULL,
  memory_thread_id TEXT REFERENCES threads (id) ON DELETE SET NULL,
  attended INTEGER NOT NULL DEFAULT 1,
  model_alias TEXT,
  effort TEXT,
  cwd TEXT NOT NULL,
  read INTEGER NOT NULL DEFAULT 0,
  pinned_at INTEGER,
  archived_at INTEGER,
  last_user_message_at INTEGER NOT NULL,
  total_input_tokens INTEGER NOT NULL DEFAULT 0,
  total_output_tokens INTEGER NOT NULL DEFAULT 0,
  total_cost_micro_usd INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT ck_threads_memory_self CHECK (memory_thread_id <> id),
  CONSTRAINT ck_threads_unattended CHECK (attended = 0 OR kind IN ('user', 'eval'))
);
CREATE UNIQUE INDEX ux_threads_memory ON threads (memory_thread_id) WHERE memory_thread_id IS NOT NULL;
CREATE INDEX ix_threads_kind ON threads (kind, archived_at, updated_at);
CREATE INDEX ix_threads_project ON threads (project_id);

CREATE TABLE browser_profiles (
  id TEXT PRIMARY KEY NOT NULL,
  label TEXT NOT NULL,
  source TEXT NOT NULL,
  partition_key TEXT NOT NULL,
  is_default INTEGER NOT NULL DEFAULT 0,
  imported_cookie_count INTEGER NOT NULL DEFAULT 0,
  imported_password_count INTEGER NOT NULL DEFAULT 0,
  last_import_at INTEGER,
  imported_domains TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  deleted_at INTEGER
);
CREATE UNIQUE INDEX ux_profiles_partition ON browser_profiles (partition_key);
CREATE UNIQUE INDEX ux_profiles_default ON browser_profiles (is_default) WHERE is_default = 1;

CREATE TABLE conversation_members (
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  entity_id TEXT NOT NULL REFERENCES entity_refs (id) ON DELETE CASCADE,
  thread_id TEXT REFERENCES threads (id) ON DELETE SET NULL,
  browser_profile_id TEXT REFERENCES browser_profiles (id) ON DELETE SET NULL,
  read INTEGER NOT NULL DEFAULT 1,
  archived_at INTEGER,
  joined_at INTEGER NOT NULL,
  PRIMARY KEY (conversation_id, entity_id)
);
CREATE UNIQUE INDEX ux_cm_thread ON conversation_members (thread_id) WHERE thread_id IS NOT NULL;
CREATE INDEX ix_cm_entity ON conversation_members (entity_id, archived_at);

-- thread_id and turn_id are no references: a message outlives the turn that produced it.
CREATE TABLE messages (
  id TEXT PRIMARY KEY NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  sequence INTEGER NOT NULL,
  author_id TEXT NOT NULL REFERENCES entity_refs (id),
  parts TEXT NOT NULL,
  suggested_replies TEXT NOT NULL DEFAULT '[]',
  reply_to_message_id TEXT,
  forwarded_from_message_id TEXT,
  reactions TEXT NOT NULL DEFAULT '{}',
  account_conversation_id TEXT,
  remote_author_profile TEXT,
  remote_message_id TEXT,
  thread_id TEXT,
  turn_id TEXT,
  created_at INTEGER NOT NULL,
  CONSTRAINT ck_messages_sequence CHECK (sequence > 0)
);
CREATE UNIQUE INDEX ux_messages_conv_seq ON messages (conversation_id, sequence);
CREATE UNIQUE INDEX ux_messages_remote ON messages (account_conversation_id, remote_message_id)
  WHERE remote_message_id IS NOT NULL;
CREATE INDEX ix_messages_turn ON messages (thread_id, turn_id);

CREATE TABLE automations (
  id TEXT PRIMARY KEY NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  skill_name TEXT NOT NULL,
  skill_path TEXT NOT NULL,
  skill_content_sha TEXT NOT NULL,
  summary TEXT NOT NULL,
  trigger TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'pending_approval',
  invalid_reason TEXT,
  approved_at INTEGER,
  approved_sha TEXT,
  last_run_at INTEGER,
  next_run_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT ck_automations_approved CHECK (
    state <> 'enabled' OR (approved_at IS NOT NULL AND approved_sha IS skill_content_sha)
  )
);
CREATE UNIQUE INDEX ux_automations_conv_skill ON automations (conversation_id, skill_name);
CREATE INDEX ix_automations_due ON automations (state, next_run_at);

CREATE TABLE automation_runs (
  id TEXT PRIMARY KEY NOT NULL,
  automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  scheduled_for INTEGER NOT NULL,
  claimed_at INTEGER NOT NULL,
  started_at INTEGER,
  finished_at INTEGER,
  thread_id TEXT,
  turn_id TEXT,
  outcome TEXT,
  blocked_count INTEGER NOT NULL DEFAULT 0,
  error TEXT,
  CONSTRAINT ck_runs_outcome CHECK (outcome IN ('completed', 'failed', 'interrupted', 'skipped', 'blocked'))
);
CREATE UNIQUE INDEX ux_runs_occurrence ON automation_runs (conversation_id, automation_id, scheduled_for);
CREATE UNIQUE INDEX ux_runs_turn ON automation_runs (thread_id, turn_id) WHERE turn_id IS NOT NULL;

CREATE TABLE widget_states (
  thread_id TEXT NOT NULL REFERENCES threads (id) ON DELETE CASCADE,
  turn_id TEXT NOT NULL,
  widget_key TEXT NOT NULL,
  tag_name TEXT NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  payload TEXT NOT NULL,
  summary TEXT,
  submitted_at INTEGER NOT NULL,
  PRIMARY KEY (thread_id, turn_id, widget_key)
);
CREATE INDEX ix_widgets_conv ON widget_states (conversation_id, submitted_at);

CREATE TABLE password_entries (
  id TEXT PRIMARY KEY NOT NULL,
  origin TEXT NOT NULL,
  username TEXT NOT NULL,
  secret TEXT NOT NULL,
  dedupe_key TEXT NOT NULL,
  source_kind TEXT NOT NULL DEFAULT 'manual',
  source_profile_id TEXT REFERENCES browser_profiles (id) ON DELETE CASCADE,
  source_record_id TEXT,
  autofill_allowed INTEGER NOT NULL DEFAULT 0,
  last_filled_at INTEGER,
  decrypt_failed_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX ux_passwords_dedupe ON password_entries (dedupe_key);
CREATE INDEX ix_passwords_origin ON password_entries (origin, autofill_allowed);

CREATE TABLE memory_docs (
  path TEXT PRIMARY KEY NOT NULL,
  kind TEXT NOT NULL,
  title TEXT NOT NULL,
  summary TEXT,
  provenance TEXT NOT NULL,
  auto_injected INTEGER NOT NULL DEFAULT 0,
  token_estimate INTEGER NOT NULL DEFAULT 0,
  content_sha256 TEXT NOT NULL,
  last_commit_sha TEXT,
  source_thread_id TEXT,
  source_turn_id TEXT,
  updated_at INTEGER NOT NULL,
  CONSTRAINT ck_memory_untrusted CHECK (provenance <> 'external' OR path LIKE 'memories/untrusted/%'),
  CONSTRAINT ck_memory_injection CHECK (auto_injected = 0 OR provenance = 'user_statement')
);
CREATE INDEX ix_memory_kind ON memory_docs (kind, updated_at);
CREATE INDEX ix_memory_injected ON memory_docs (auto_injected);

CREATE TABLE skills (
  id TEXT PRIMARY KEY NOT NULL,
  scope TEXT NOT NULL,
  name TEXT NOT NULL,
  path TEXT NOT NULL,
  root_path TEXT NOT NULL,
  description TEXT NOT NULL,
  content_sha TEXT NOT NULL,
  agent_writable INTEGER NOT NULL,
  plugin_id TEXT,
  enabled INTEGER NOT NULL DEFAULT 1,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX ux_skills_scope_name ON skills (scope, root_path, name);
CREATE INDEX ix_skills_scope ON skills (scope, enabled);

CREATE TABLE skill_approvals (
  skill_path TEXT NOT NULL,
  content_sha TEXT NOT NULL,
  approved_at INTEGER NOT NULL,
  audit_seq INTEGER NOT NULL,
  PRIMARY KEY (skill_path, content_sha)
);

CREATE TABLE account_conversations (
  account_conversation_id TEXT PRIMARY KEY NOT NULL,
  state TEXT NOT NULL DEFAULT 'invited',
  subject TEXT,
  conversation_id TEXT REFERENCES conversations (id) ON DELETE SET NULL,
  auto_turn_policy TEXT NOT NULL DEFAULT 'notify_only',
  spend_cap_micro_usd INTEGER,
  invited_by_user_id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT ck_acct_conv_local CHECK (state <> 'accepted' OR conversation_id IS NOT NULL),
  CONSTRAINT ck_acct_conv_auto CHECK (auto_turn_policy = 'notify_only' OR state = 'accepted')
);
CREATE INDEX ix_acct_conv_state ON account_conversations (state, updated_at);

CREATE TABLE account_conversation_members (
  account_conversation_id TEXT NOT NULL
    REFERENCES account_conversations (account_conversation_id) ON DELETE CASCADE,
  user_id TEXT NOT NULL,
  display_name TEXT NOT NULL,
  email TEXT,
  member_state TEXT NOT NULL,
  archived_at INTEGER,
  PRIMARY KEY (account_conversation_id, user_id)
);

CREATE TABLE account_conversation_handlers (
  account_user_id TEXT NOT NULL,
  account_conversation_id TEXT NOT NULL
    REFERENCES account_conversations (account_conversation_id) ON DELETE CASCADE,
  assigned_entity_id TEXT REFERENCES entity_refs (id) ON DELETE SET NULL,
  cursor TEXT,
  last_synced_at INTEGER,
  enabled INTEGER NOT NULL DEFAULT 1,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (account_user_id, account_conversation_id)
);
CREATE INDEX ix_ach_enabled ON account_conversation_handlers (enabled, last_synced_at);

CREATE TABLE audit_log (
  seq INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  segment INTEGER NOT NULL,
  at INTEGER NOT NULL,
  actor TEXT NOT NULL,
  kind TEXT NOT NULL,
  rung INTEGER,
  decision TEXT,
  thread_id TEXT,
  turn_id TEXT,
  subject TEXT NOT NULL,
  payload TEXT NOT NULL,
  prev_hash TEXT NOT NULL,
  hash TEXT NOT NULL
);
CREATE UNIQUE INDEX ux_audit_hash ON audit_log (hash);
CREATE INDEX ix_audit_thread ON audit_log (thread_id, seq);
CREATE INDEX ix_audit_kind ON audit_log (kind, at);

-- One row for each sealed segment. It outlives the segment's rows, so that a purge can be told from a cut.
CREATE TABLE audit_anchors (
  segment INTEGER PRIMARY KEY NOT NULL,
  first_seq INTEGER NOT NULL,
  last_seq INTEGER NOT NULL,
  last_hash TEXT NOT NULL,
  sealed_at INTEGER NOT NULL,
  purged_at INTEGER
);

CREATE TABLE IF NOT EXISTS schema_migrations (
  version INTEGER PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  checksum TEXT NOT NULL,
  applied_at INTEGER NOT NULL
);

CREATE TABLE data_migrations (
  id TEXT PRIMARY KEY NOT NULL,
  started_at INTEGER,
  completed_at INTEGER,
  attempts INTEGER NOT NULL DEFAULT 0,
  error TEXT
);
