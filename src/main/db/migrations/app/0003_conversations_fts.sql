CREATE VIRTUAL TABLE conversations_fts USING fts5 (
  title,
  conversation_id UNINDEXED,
  tokenize = 'porter unicode61 remove_diacritics 2'
);

INSERT INTO conversations_fts (rowid, title, conversation_id)
SELECT rowid, coalesce(title, ''), id FROM conversations;

CREATE TRIGGER conversations_fts_ai AFTER INSERT ON conversations BEGIN
  INSERT INTO conversations_fts (rowid, title, conversation_id)
  VALUES (NEW.rowid, coalesce(NEW.title, ''), NEW.id);
END;

CREATE TRIGGER conversations_fts_au AFTER UPDATE OF title ON conversations BEGIN
  DELETE FROM conversations_fts WHERE rowid = OLD.rowid;
  INSERT INTO conversations_fts (rowid, title, conversation_id)
  VALUES (NEW.rowid, coalesce(NEW.title, ''), NEW.id);
END;

CREATE TRIGGER conversations_fts_ad AFTER DELETE ON conversations BEGIN
  DELETE FROM conversations_fts WHERE rowid = OLD.rowid;
END;
