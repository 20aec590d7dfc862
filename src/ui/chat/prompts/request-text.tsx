import { CodeText } from '../markdown/direction-marks'

const GAP = /((?:[^\S\n]*\n){4,}|[^\S\n]{80,})/

/** The command or text for which an agent asks permission. A long gap could push its end out of sight, so a mark is drawn. */
export function RequestText({ children: text }: { children: string }) {
  return text.split(GAP).map((part, index) => {
    const emptyLines = part.split('\n').length - 2
    // biome-ignore-start lint/suspicious/noArrayIndexKey: the parts hold no state.
    if (index % 2 === 0) return <CodeText key={index}>{part}</CodeText>
    if (emptyLines < 0) return <i key={index} data-gap={`${part.length} spaces`} />
    return ['\n', <i key={index} data-gap={`${emptyLines} empty lines`} />, '\n']
    // biome-ignore-end lint/suspicious/noArrayIndexKey: the parts hold no state.
  })
}
