ALTER TABLE local_pull_requests ADD COLUMN merge_oid TEXT;
