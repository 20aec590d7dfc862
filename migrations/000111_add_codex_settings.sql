ALTER TABLE settings ADD COLUMN codex_approval_policy TEXT NOT NULL DEFAULT 'never';
ALTER TABLE settings ADD COLUMN codex_sandbox_mode TEXT NOT NULL DEFAULT 'workspace-write';
ALTER TABLE settings ADD COLUMN codex_reasoning_effort TEXT NOT NULL DEFAULT 'medium';
ALTER TABLE settings ADD COLUMN codex_web_search_mode TEXT NOT NULL DEFAULT 'cached';
ALTER TABLE settings ADD COLUMN codex_network_access_enabled INTEGER NOT NULL DEFAULT 0;
