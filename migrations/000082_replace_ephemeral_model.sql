ALTER TABLE settings DROP COLUMN ephemeral_model;
ALTER TABLE settings ADD COLUMN build_model TEXT NOT NULL DEFAULT '';
ALTER TABLE settings ADD COLUMN pair_model TEXT NOT NULL DEFAULT '';
