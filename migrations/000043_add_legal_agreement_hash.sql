ALTER TABLE settings ADD COLUMN legal_agreement_hash TEXT;
