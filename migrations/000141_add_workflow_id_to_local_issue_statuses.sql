-- The status's id in the workflow file, by which a renamed status is known.
ALTER TABLE local_issue_statuses ADD COLUMN workflow_id TEXT;
