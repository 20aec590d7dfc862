ALTER TABLE repositories ADD COLUMN scm_credential_declined INTEGER NOT NULL DEFAULT 0;
