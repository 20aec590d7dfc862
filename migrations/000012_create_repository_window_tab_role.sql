CREATE TABLE repository_window_tab_role (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL UNIQUE,
  display_name TEXT NOT NULL,
  description TEXT NOT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0
);

INSERT INTO repository_window_tab_role (id, name, display_name, description, sort_order) VALUES
  ('01965a00-0000-7000-8000-000000000001', 'planner', 'Planner', 'Break down epics into sub-issues with dependency graphs.', 0),
  ('01965a00-0000-7000-8000-000000000002', 'worker', 'Worker', 'Execute tasks — pick up issues, write code, create PRs.', 1),
  ('01965a00-0000-7000-8000-000000000003', 'reviewer', 'Reviewer', 'Review pull requests from other agents and humans.', 2),
  ('01965a00-0000-7000-8000-000000000004', 'flex', 'Flex', 'Can perform any role except administration.', 3),
  ('01965a00-0000-7000-8000-000000000005', 'admin', 'Admin', 'Manage permissions, guardrails, and project setup.', 4);
