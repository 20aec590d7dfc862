const FENCE = /^\s*(?:(?:[-*+]|\d+[.)])\s+)?(`{3,}(?!.*`)|~{3,})(.*)$/
const LIST_ITEM = /^(?:[-*+]|\d+[.)]?)(?:\s|$)/

/**
 * Cuts growing Markdown into pieces that can be parsed apart. Only the last piece can still change, so the others are
 * parsed once. Joined, the pieces are the text.
 */
export function splitSettledBlocks(text: string): string[] {
  const blocks: string[] = []
  let start = 0
  let position = 0
  let openFence = ''
  let isAfterBlank = false
  let isList = false

  for (const line of text.split('\n')) {
    const isItem = LIST_ITEM.test(line)
    if (!openFence && /^\S/.test(line)) {
      if (isAfterBlank && !(isList && isItem)) {
        blocks.push(text.slice(start, position))
        start = position
        isList = false
      }
      isList ||= isItem
    }

    const [, fence, rest] = FENCE.exec(line) ?? []
    if (!openFence) openFence = fence ?? ''
    else if (fence?.startsWith(openFence) && !rest?.trim()) openFence = ''

    isAfterBlank = line.trim() === ''
    position += line.length + 1
  }
  return [...blocks, text.slice(start)]
}
