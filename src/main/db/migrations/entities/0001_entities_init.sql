CREATE TABLE entities (
  id TEXT PRIMARY KEY NOT NULL,
  kind TEXT NOT NULL,
  display_name TEXT NOT NULL,
  email TEXT,
  avatar_url TEXT,
  avatar_kind TEXT,
  avatar_generating INTEGER NOT NULL DEFAULT 0,
  organization_id TEXT,
  owner_user_id TEXT,
  main_conversation_id TEXT,
  repository_path TEXT,
  default_browser_profile_id TEXT,
  instructions TEXT,
  suggested_tasks TEXT NOT NULL DEFAULT '[]',
  starred_at INTEGER,
  sidebar_sort_key TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER,
  CONSTRAINT ck_entities_kind CHECK (kind IN ('agent', 'person')),
  CONSTRAINT ck_entities_shape CHECK (
    (kind = 'agent' AND organization_id IS NULL AND owner_user_id IS NOT NULL AND repository_path IS NOT NULL)
    OR (
      kind = 'person' AND organization_id IS NOT NULL AND email IS NOT NULL
      AND owner_user_id IS NULL AND repository_path IS NULL
    )
  )
);
CREATE UNIQUE INDEX ux_entities_repo ON entities (repository_path);
CREATE UNIQUE INDEX ux_entities_main_conv ON entities (main_conversation_id);
CREATE UNIQUE INDEX ux_entities_person ON entities (organization_id, email)
  WHERE kind = 'person' AND deleted_at IS NULL;
CREATE INDEX ix_entities_people ON entities (organization_id, deleted_at, display_name);
CREATE INDEX ix_entities_owner ON entities (owner_user_id, deleted_at, sidebar_sort_key);

CREATE TABLE IF NOT EXISTS entity_schema_migrations (
  version INTEGER PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  checksum TEXT NOT NULL,
  applied_at INTEGER NOT NULL
);

CREATE TABLE entity_data_migrations (
  id TEXT PRIMARY KEY NOT NULL,
  started_at INTEGER,
  completed_at INTEGER,
  attempts INTEGER NOT NULL DEFAULT 0,
  error TEXT
);
