CREATE INDEX idx_claude_session_parent ON claude_session (parent_session_id);
CREATE INDEX idx_claude_request_line_request ON claude_request_line (claude_request_id);
CREATE INDEX idx_ivra_issue_claude_session_session ON ivra_issue_claude_session (session_id);
-- Covers the usage reports, which sum the tokens of every request by session and model.
CREATE INDEX idx_claude_request_tokens ON claude_request (
  session_id, model, input_tokens, output_tokens, cache_write_tokens, cache_write_5m_tokens, cache_write_1h_tokens,
  cache_read_tokens
);
