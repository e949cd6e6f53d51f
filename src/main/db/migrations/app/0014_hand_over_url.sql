ALTER TABLE threads ADD COLUMN hand_over_url TEXT;
