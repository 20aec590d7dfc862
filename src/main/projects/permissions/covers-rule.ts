/** Operators, substitutions and line breaks, with which one text runs several commands. */
const SEVERAL_COMMANDS = /[;&|<>$`\\\n]/

/**
 * Whether a permission rule of Claude Code allows everything that another one allows. False when in doubt, as for patterns
 * of paths.
 */
export function coversRule(wide: string, narrow: string): boolean {
  if (wide === narrow || narrow.startsWith(`${wide}(`)) return true
  if (/^mcp__[^*]+\*$/.test(wide)) return narrow.startsWith(wide.slice(0, -1))
  const [one, other] = [commandOf(wide), commandOf(narrow)]
  if (!one || !other || one.text.includes('*') || SEVERAL_COMMANDS.test(other.text)) return false
  if (one.text === other.text) return one.takesMore || !other.takesMore
  return one.takesMore && other.text.startsWith(`${one.text} `)
}

/** Claude Code writes "Bash(go test *)", and earlier versions "Bash(go test:*)". */
function commandOf(rule: string) {
  const [, text, more] = /^Bash\((.+?)( \*|:\*)?\)$/s.exec(rule) ?? []
  return text ? { text, takesMore: more !== undefined } : undefined
}
