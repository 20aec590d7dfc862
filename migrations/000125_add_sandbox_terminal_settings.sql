ALTER TABLE repositories ADD COLUMN open_terminals_in_sandbox INTEGER NOT NULL DEFAULT 1;
ALTER TABLE repositories ADD COLUMN run_code_in_sandbox INTEGER NOT NULL DEFAULT 1;
