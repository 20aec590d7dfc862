ALTER TABLE repositories ADD COLUMN sandbox_name TEXT NOT NULL DEFAULT '';
ALTER TABLE repositories ADD COLUMN sandbox_data_directory TEXT NOT NULL DEFAULT '';
