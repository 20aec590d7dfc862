-- The usage reports read these sums by session, model and UTC day, instead of adding up every request each time.
-- Requests are never deleted, and keep their session, model and time stamp. Claude's also keep their token counts.
DROP INDEX idx_claude_request_tokens;

CREATE TABLE claude_request_sum (
  session_id TEXT NOT NULL,
  model TEXT NOT NULL,
  day TEXT NOT NULL,
  request_count INTEGER NOT NULL,
  input_tokens INTEGER NOT NULL,
  output_tokens INTEGER NOT NULL,
  cache_write_tokens INTEGER NOT NULL,
  cache_write_5m_tokens INTEGER NOT NULL,
  cache_write_1h_tokens INTEGER NOT NULL,
  cache_read_tokens INTEGER NOT NULL,
  PRIMARY KEY (session_id, model, day)
) WITHOUT ROWID;

INSERT INTO claude_request_sum
SELECT session_id, model, coalesce(date(timestamp), ''), count(*), sum(input_tokens), sum(output_tokens),
  sum(cache_write_tokens), sum(cache_write_5m_tokens), sum(cache_write_1h_tokens), sum(cache_read_tokens)
FROM claude_request GROUP BY 1, 2, 3;

CREATE TRIGGER sum_new_claude_request AFTER INSERT ON claude_request BEGIN
  INSERT INTO claude_request_sum VALUES (
    new.session_id, new.model, coalesce(date(new.timestamp), ''), 1, new.input_tokens, new.output_tokens,
    new.cache_write_tokens, new.cache_write_5m_tokens, new.cache_write_1h_tokens, new.cache_read_tokens
  )
  ON CONFLICT DO UPDATE SET
    request_count = request_count + 1,
    input_tokens = input_tokens + new.input_tokens,
    output_tokens = output_tokens + new.output_tokens,
    cache_write_tokens = cache_write_tokens + new.cache_write_tokens,
    cache_write_5m_tokens = cache_write_5m_tokens + new.cache_write_5m_tokens,
    cache_write_1h_tokens = cache_write_1h_tokens + new.cache_write_1h_tokens,
    cache_read_tokens = cache_read_tokens + new.cache_read_tokens;
END;

CREATE TABLE opencode_request_sum (
  session_id TEXT NOT NULL,
  model TEXT NOT NULL,
  day TEXT NOT NULL,
  request_count INTEGER NOT NULL,
  input_tokens INTEGER NOT NULL,
  output_tokens INTEGER NOT NULL,
  reasoning_output_tokens INTEGER NOT NULL,
  cache_write_tokens INTEGER NOT NULL,
  cache_read_tokens INTEGER NOT NULL,
  cost_usd REAL NOT NULL,
  PRIMARY KEY (session_id, model, day)
) WITHOUT ROWID;

INSERT INTO opencode_request_sum
SELECT session_id, model, coalesce(date(timestamp), ''), count(*), sum(input_tokens), sum(output_tokens),
  sum(reasoning_output_tokens), sum(cache_write_tokens), sum(cache_read_tokens), total(cost_usd)
FROM opencode_request GROUP BY 1, 2, 3;

CREATE TRIGGER sum_new_opencode_request AFTER INSERT ON opencode_request BEGIN
  INSERT INTO opencode_request_sum VALUES (
    new.session_id, new.model, coalesce(date(new.timestamp), ''), 1, new.input_tokens, new.output_tokens,
    new.reasoning_output_tokens, new.cache_write_tokens, new.cache_read_tokens, coalesce(new.cost_usd, 0)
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

-- An OpenCode request grows when its message finishes another step.
CREATE TRIGGER sum_changed_opencode_request AFTER UPDATE ON opencode_request BEGIN
  UPDATE opencode_request_sum SET
    input_tokens = input_tokens + (new.input_tokens - old.input_tokens),
    output_tokens = output_tokens + (new.output_tokens - old.output_tokens),
    reasoning_output_tokens = reasoning_output_tokens + (new.reasoning_output_tokens - old.reasoning_output_tokens),
    cache_write_tokens = cache_write_tokens + (new.cache_write_tokens - old.cache_write_tokens),
    cache_read_tokens = cache_read_tokens + (new.cache_read_tokens - old.cache_read_tokens),
    cost_usd = cost_usd + (coalesce(new.cost_usd, 0) - coalesce(old.cost_usd, 0))
  WHERE session_id = old.session_id AND model = old.model AND day = coalesce(date(old.timestamp), '');
END;

CREATE INDEX idx_ivra_issue_codex_session_thread ON ivra_issue_codex_session (thread_id);
CREATE INDEX idx_ivra_issue_opencode_session_session ON ivra_issue_opencode_session (session_id);
