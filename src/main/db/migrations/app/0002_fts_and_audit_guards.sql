-- The body is the message's texts in the order of its parts. No ORDER BY inside group_concat: SQLite
-- before 3.44 could then not open the file. Parts that are not JSON must not block the write itself.
CREATE VIRTUAL TABLE messages_fts USING fts5 (
  body,
  message_id UNINDEXED,
  conversation_id UNINDEXED,
  tokenize = 'porter unicode61 remove_diacritics 2'
);

CREATE TRIGGER messages_fts_ai AFTER INSERT ON messages BEGIN
  INSERT INTO messages_fts (rowid, body, message_id, conversation_id)
  SELECT NEW.rowid, coalesce(group_concat(json_extract(value, '$.text'), ' '), ''), NEW.id, NEW.conversation_id
  FROM json_each(CASE WHEN json_valid(NEW.parts) THEN NEW.parts ELSE '[]' END)
  WHERE CASE type WHEN 'object' THEN json_extract(value, '$.type') END = 'text';
END;

CREATE TRIGGER messages_fts_au AFTER UPDATE OF parts ON messages BEGIN
  DELETE FROM messages_fts WHERE rowid = OLD.rowid;
  INSERT INTO messages_fts (rowid, body, message_id, conversation_id)
  SELECT NEW.rowid, coalesce(group_concat(json_extract(value, '$.text'), ' '), ''), NEW.id, NEW.conversation_id
  FROM json_each(CASE WHEN json_valid(NEW.parts) THEN NEW.parts ELSE '[]' END)
  WHERE CASE type WHEN 'object' THEN json_extract(value, '$.type') END = 'text';
END;

CREATE TRIGGER messages_fts_ad AFTER DELETE ON messages BEGIN
  DELETE FROM messages_fts WHERE rowid = OLD.rowid;
END;

-- Facts are few and change together with other work, so the code that stores them keeps this table.
CREATE VIRTUAL TABLE memory_fts USING fts5 (
  body,
  path UNINDEXED,
  tokenize = 'porter unicode61 remove_diacritics 2'
);

CREATE TABLE audit_control (
  key TEXT PRIMARY KEY,
  value INTEGER NOT NULL
);
INSERT INTO audit_control (key, value) VALUES ('purge_active', 0);

CREATE TRIGGER audit_log_no_update BEFORE UPDATE ON audit_log BEGIN
  SELECT RAISE(ABORT, 'audit_log is append-only');
END;

CREATE TRIGGER audit_log_no_delete BEFORE DELETE ON audit_log
WHEN (SELECT value FROM audit_control WHERE key = 'purge_active') IS NOT 1 BEGIN
  SELECT RAISE(ABORT, 'audit_log rows are removable only by segment purge');
END;
