-- How often agents were started on an issue since the user last had it. They must not be started for ever, also not by an
-- application that crashes and is started again.
CREATE TABLE issue_run (
  repository_window_id TEXT NOT NULL REFERENCES repositories(id) ON DELETE CASCADE,
  tracker TEXT NOT NULL,
  issue_number INTEGER NOT NULL,
  role TEXT NOT NULL,
  in_a_row INTEGER NOT NULL,
  rounds INTEGER NOT NULL,
  started_at INTEGER NOT NULL,
  given_up_because TEXT,
  PRIMARY KEY (repository_window_id, tracker, issue_number)
);
