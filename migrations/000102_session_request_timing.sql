ALTER TABLE claude_session ADD COLUMN first_request_start_at TEXT;
ALTER TABLE claude_session ADD COLUMN first_request_end_at TEXT;
ALTER TABLE claude_session ADD COLUMN last_request_start_at TEXT;
ALTER TABLE claude_session ADD COLUMN last_request_end_at TEXT;
