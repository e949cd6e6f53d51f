ALTER TABLE threads ADD COLUMN rests_with TEXT;
ALTER TABLE threads ADD COLUMN relayed_messages INTEGER NOT NULL DEFAULT 0;
UPDATE threads SET rests_with = (
  SELECT conversations.id FROM conversation_members JOIN conversations ON conversations.id = conversation_id
  WHERE thread_id = threads.id AND conversations.archived_at IS NOT NULL
);
