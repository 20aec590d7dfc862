ALTER TABLE settings ADD COLUMN persistent_tab_naming_strategy TEXT NOT NULL DEFAULT 'nerdy';
