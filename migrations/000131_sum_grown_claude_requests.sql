-- Claude Code can write the first line of a response before it knows the number of output tokens.
CREATE TRIGGER sum_changed_claude_request AFTER UPDATE OF output_tokens ON claude_request BEGIN
  UPDATE claude_request_sum SET output_tokens = output_tokens + (new.output_tokens - old.output_tokens)
  WHERE session_id = old.session_id AND model = old.model AND day = coalesce(date(old.timestamp), '');
END;
