ALTER TABLE claude_session ADD COLUMN parent_session_id TEXT REFERENCES claude_session(session_id);
ALTER TABLE claude_session ADD COLUMN subagent_type TEXT;
ALTER TABLE claude_session ADD COLUMN subagent_description TEXT;

UPDATE claude_session SET parent_session_id = session_id WHERE parent_session_id IS NULL;
