-- Claude Code's own account of what each session has used, as JSON.
CREATE TABLE claude_account (session_id TEXT PRIMARY KEY, account TEXT NOT NULL);
-- Null for requests that were stored before; the reports estimate these from their tokens.
ALTER TABLE claude_request ADD COLUMN list_cost_usd REAL;

-- The sums were by UTC day, but the charts are by local day. In every time zone a day begins at a quarter of an hour, so
-- `time` is the start of one in Unix seconds, or 0 for a request without a time stamp.
DROP TRIGGER sum_new_claude_request;
DROP TRIGGER sum_changed_claude_request;
DROP TABLE claude_request_sum;
DROP TRIGGER sum_new_opencode_request;
DROP TRIGGER sum_changed_opencode_request;
DROP TABLE opencode_request_sum;

CREATE TABLE claude_request_sum (
  session_id TEXT NOT NULL,
  model TEXT NOT NULL,
  time INTEGER NOT NULL,
  request_count INTEGER NOT NULL,
  input_tokens INTEGER NOT NULL,
  output_tokens INTEGER NOT NULL,
  cache_write_tokens INTEGER NOT NULL,
  cache_write_5m_tokens INTEGER NOT NULL,
  cache_write_1h_tokens INTEGER NOT NULL,
  cache_read_tokens INTEGER NOT NULL,
  list_cost_usd REAL NOT NULL,
  PRIMARY KEY (session_id, model, time)
) WITHOUT ROWID;

INSERT INTO claude_request_sum
SELECT session_id, model, coalesce(unixepoch(timestamp) / 900 * 900, 0), count(*),
  sum(input_tokens), sum(output_tokens), sum(cache_write_tokens), sum(cache_write_5m_tokens),
  sum(cache_write_1h_tokens), sum(cache_read_tokens), total(list_cost_usd)
FROM claude_request GROUP BY 1, 2, 3;

CREATE TRIGGER sum_new_claude_request AFTER INSERT ON claude_request BEGIN
  INSERT INTO claude_request_sum VALUES (
    new.session_id, new.model, coalesce(unixepoch(new.timestamp) / 900 * 900, 0), 1,
    new.input_tokens, new.output_tokens, new.cache_write_tokens, new.cache_write_5m_tokens,
    new.cache_write_1h_tokens, new.cache_read_tokens, coalesce(new.list_cost_usd, 0)
  )
  ON CONFLICT DO UPDATE SET
    request_count = request_count + 1,
    input_tokens = input_tokens + new.input_tokens,
    output_tokens = output_tokens + new.output_tokens,
    cache_write_tokens = cache_write_tokens + new.cache_write_tokens,
    cache_write_5m_tokens = cache_write_5m_tokens + new.cache_write_5m_tokens,
    cache_write_1h_tokens = cache_write_1h_tokens + new.cache_write_1h_tokens,
    cache_read_tokens = cache_read_tokens + new.cache_read_tokens,
    list_cost_usd = list_cost_usd + coalesce(new.list_cost_usd, 0);
END;

CREATE TRIGGER sum_changed_claude_request AFTER UPDATE ON claude_request BEGIN
  UPDATE claude_request_sum SET
    request_count = request_count - 1,
    input_tokens = input_tokens - old.input_tokens,
    output_tokens = output_tokens - old.output_tokens,
    cache_write_tokens = cache_write_tokens - old.cache_write_tokens,
    cache_write_5m_tokens = cache_write_5m_tokens - old.cache_write_5m_tokens,
    cache_write_1h_tokens = cache_write_1h_tokens - old.cache_write_1h_tokens,
    cache_read_tokens = cache_read_tokens - old.cache_read_tokens,
    list_cost_usd = list_cost_usd - coalesce(old.list_cost_usd, 0)
  WHERE session_id = old.session_id AND model = old.model AND time = coalesce(unixepoch(old.timestamp) / 900 * 900, 0);
  INSERT INTO claude_request_sum VALUES (
    new.session_id, new.model, coalesce(unixepoch(new.timestamp) / 900 * 900, 0), 1,
    new.input_tokens, new.output_tokens, new.cache_write_tokens, new.cache_write_5m_tokens,
    new.cache_write_1h_tokens, new.cache_read_tokens, coalesce(new.list_cost_usd, 0)
  )
  ON CONFLICT DO UPDATE SET
    request_count = request_count + 1,
    input_tokens = input_tokens + new.input_tokens,
    output_tokens = output_tokens + new.output_tokens,
    cache_write_tokens = cache_write_tokens + new.cache_write_tokens,
    cache_write_5m_tokens = cache_write_5m_tokens + new.cache_write_5m_tokens,
    cache_write_1h_tokens = cache_write_1h_tokens + new.cache_write_1h_tokens,
    cache_read_tokens = cache_read_tokens + new.cache_read_tokens,
    list_cost_usd = list_cost_usd + coalesce(new.list_cost_usd, 0);
END;

CREATE TRIGGER sum_removed_claude_request AFTER DELETE ON claude_request BEGIN
  UPDATE claude_request_sum SET
    request_count = request_count - 1,
    input_tokens = input_tokens - old.input_tokens,
    output_tokens = output_tokens - old.output_tokens,
    cache_write_tokens = cache_write_tokens - old.cache_write_tokens,
    cache_write_5m_tokens = cache_write_5m_tokens - old.cache_write_5m_tokens,
    cache_write_1h_tokens = cache_write_1h_tokens - old.cache_write_1h_tokens,
    cache_read_tokens = cache_read_tokens - old.cache_read_tokens,
    list_cost_usd = list_cost_usd - coalesce(old.list_cost_usd, 0)
  WHERE session_id = old.session_id AND model = old.model AND time = coalesce(unixepoch(old.timestamp) / 900 * 900, 0);
END;

CREATE TABLE opencode_request_sum (
  session_id TEXT NOT NULL,
  model TEXT NOT NULL,
  time INTEGER NOT NULL,
  request_count INTEGER NOT NULL,
  input_tokens INTEGER NOT NULL,
  output_tokens INTEGER NOT NULL,
  reasoning_output_tokens INTEGER NOT NULL,
  cache_write_tokens INTEGER NOT NULL,
  cache_read_tokens INTEGER NOT NULL,
  cost_usd REAL NOT NULL,
  PRIMARY KEY (session_id, model, time)
) WITHOUT ROWID;

INSERT INTO opencode_request_sum
SELECT session_id, model, coalesce(unixepoch(timestamp) / 900 * 900, 0), count(*),
  sum(input_tokens), sum(output_tokens), sum(reasoning_output_tokens),
  sum(cache_write_tokens), sum(cache_read_tokens), total(cost_usd)
FROM opencode_request GROUP BY 1, 2, 3;

CREATE TRIGGER sum_new_opencode_request AFTER INSERT ON opencode_request BEGIN
  INSERT INTO opencode_request_sum VALUES (
    new.session_id, new.model, coalesce(unixepoch(new.timestamp) / 900 * 900, 0), 1,
    new.input_tokens, new.output_tokens, new.reasoning_output_tokens,
    new.cache_write_tokens, new.cache_read_tokens, coalesce(new.cost_usd, 0)
  )
  ON CONFLICT DO UPDATE SET
    request_count = request_count + 1,
    input_tokens = input_tokens + new.input_tokens,
    output_tokens = output_tokens + new.output_tokens,
    reasoning_output_tokens = reasoning_output_tokens + new.reasoning_output_tokens,
    cache_write_tokens = cache_write_tokens + new.cache_write_tokens,
    cache_read_tokens = cache_read_tokens + new.cache_read_tokens,
    cost_usd = cost_usd + coalesce(new.cost_usd, 0);
END;

-- An OpenCode request grows when its message finishes another step, and keeps its model and time stamp.
CREATE TRIGGER sum_changed_opencode_request AFTER UPDATE ON opencode_request BEGIN
  UPDATE opencode_request_sum SET
    input_tokens = input_tokens + (new.input_tokens - old.input_tokens),
    output_tokens = output_tokens + (new.output_tokens - old.output_tokens),
    reasoning_output_tokens = reasoning_output_tokens + (new.reasoning_output_tokens - old.reasoning_output_tokens),
    cache_write_tokens = cache_write_tokens + (new.cache_write_tokens - old.cache_write_tokens),
    cache_read_tokens = cache_read_tokens + (new.cache_read_tokens - old.cache_read_tokens),
    cost_usd = cost_usd + (coalesce(new.cost_usd, 0) - coalesce(old.cost_usd, 0))
  WHERE session_id = old.session_id AND model = old.model AND time = coalesce(unixepoch(old.timestamp) / 900 * 900, 0);
END;
