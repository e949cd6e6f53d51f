ALTER TABLE conversations ADD COLUMN assistant_profile TEXT NOT NULL DEFAULT 'general'
  CHECK (assistant_profile IN ('general', 'research', 'inbox', 'build'));
