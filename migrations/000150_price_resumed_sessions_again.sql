-- The costs of a session that was resumed after a kill were scaled down to the account of its latest process. This clears
-- the costs of every model with more stored tokens than any account has, and the next start works them out again.
CREATE TEMP TABLE scaled_usage AS
WITH accounted AS (
  SELECT session_id, usage.key AS model,
    max(usage.value ->> 'inputTokens') AS input, max(usage.value ->> 'outputTokens') AS output,
    max(usage.value ->> 'cacheWriteTokens') AS cache_write, max(usage.value ->> 'cacheReadTokens') AS cache_read
  FROM claude_account, json_each(account) AS list, json_each(list.value) AS one, json_each(one.value, '$.byModel') AS usage
  GROUP BY 1, 2
)
SELECT accounted.session_id AS parent_session_id, accounted.model
FROM accounted
JOIN claude_session AS session ON session.parent_session_id = accounted.session_id
JOIN claude_request AS request ON request.session_id = session.session_id AND request.model = accounted.model
WHERE request.message_id NOT GLOB 'other-requests*'
GROUP BY 1, 2
HAVING sum(request.input_tokens) > input OR sum(request.output_tokens) > output
  OR sum(request.cache_write_tokens) > cache_write OR sum(request.cache_read_tokens) > cache_read;

UPDATE claude_request SET list_cost_usd = NULL
WHERE message_id NOT GLOB 'other-requests*' AND (session_id, model) IN (
  SELECT session.session_id, scaled_usage.model FROM scaled_usage JOIN claude_session AS session USING (parent_session_id)
);
UPDATE claude_session SET last_ingested_at = NULL WHERE session_id IN (SELECT parent_session_id FROM scaled_usage);
DROP TABLE scaled_usage;
