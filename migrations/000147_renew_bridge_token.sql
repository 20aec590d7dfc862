-- Earlier versions gave this token to the agents in sandboxes and containers, where it may still be stored. It now signs
-- the tokens of all agents, so it has to be a new one. The settings service fills it in.
UPDATE settings SET bridge_http_token = '';
