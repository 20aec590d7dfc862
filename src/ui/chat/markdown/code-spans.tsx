const CODE_SPAN_PATTERN = /`([^`\n]+)`/

/** Plain text in which only what the pattern's one group matches is drawn as code: by default, text in backticks. */
export function CodeSpans({ children, pattern = CODE_SPAN_PATTERN }: { children: string; pattern?: RegExp }) {
  // Splitting leaves the group's matches at the odd positions.
  return children.split(pattern).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no state.
      <code key={index}>{piece}</code>
    ),
  )
}
