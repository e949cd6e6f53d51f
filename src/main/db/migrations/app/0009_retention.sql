ALTER TABLE audit_anchors ADD COLUMN policy_version TEXT;
ALTER TABLE audit_anchors ADD COLUMN retained_first_seq INTEGER;
