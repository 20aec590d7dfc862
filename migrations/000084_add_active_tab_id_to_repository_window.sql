ALTER TABLE repositories ADD COLUMN active_tab_id TEXT;
