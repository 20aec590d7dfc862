ALTER TABLE repositories ADD COLUMN max_guided_reviewers INTEGER NOT NULL DEFAULT 2;
ALTER TABLE repositories ADD COLUMN max_guided_workers INTEGER NOT NULL DEFAULT 4;
