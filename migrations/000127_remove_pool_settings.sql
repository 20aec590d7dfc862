ALTER TABLE settings DROP COLUMN min_workers;
ALTER TABLE settings DROP COLUMN max_workers;
ALTER TABLE settings DROP COLUMN min_reviewers;
ALTER TABLE settings DROP COLUMN max_reviewers;
