ALTER TABLE repositories ADD COLUMN worker_queue_expanded INTEGER NOT NULL DEFAULT 0;
ALTER TABLE repositories ADD COLUMN reviewer_queue_expanded INTEGER NOT NULL DEFAULT 0;
