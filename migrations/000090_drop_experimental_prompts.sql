ALTER TABLE settings DROP COLUMN experimental_prompts;
