ALTER TABLE local_pull_requests ADD COLUMN head_oid TEXT;
