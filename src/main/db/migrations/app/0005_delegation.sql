ALTER TABLE conversations ADD COLUMN parent_conversation_id TEXT REFERENCES conversations (id) ON DELETE SET NULL;
ALTER TABLE conversations ADD COLUMN delegation_depth INTEGER NOT NULL DEFAULT 0;
ALTER TABLE conversations ADD COLUMN web_enabled INTEGER NOT NULL DEFAULT 0;
CREATE INDEX ix_conversations_parent ON conversations (parent_conversation_id);
