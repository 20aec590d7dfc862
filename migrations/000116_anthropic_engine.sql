ALTER TABLE settings ADD COLUMN anthropic_engine TEXT NOT NULL DEFAULT 'sdk';

UPDATE settings SET anthropic_engine = CASE use_claude_sdk WHEN 1 THEN 'sdk' ELSE 'cli_terminal' END;

ALTER TABLE settings DROP COLUMN use_claude_sdk;
