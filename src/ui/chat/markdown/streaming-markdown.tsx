import type { MarkdownToJSX } from 'markdown-to-jsx/react'
import { IsGrowing } from './code-block'
import { IsUnfinished } from './diagram'
import { Markdown } from './markdown'
import { splitSettledBlocks } from './settled-blocks'
import styles from './streaming-markdown.module.css'

interface Props {
  text: string
  isStreaming: boolean
  components?: MarkdownToJSX.Overrides
}

/** While the text grows, only its last block is parsed again. */
export function StreamingMarkdown({ text, isStreaming, components }: Props) {
  // The finished text is parsed whole, since a link may refer to a definition in another block.
  const blocks = isStreaming ? splitSettledBlocks(text) : [text]
  return (
    <div className={styles.blocks}>
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever appended.
        <IsGrowing key={index} value={isStreaming && index === blocks.length - 1}>
          <IsUnfinished value={isStreaming}>
            <Markdown components={components}>{block}</Markdown>
          </IsUnfinished>
        </IsGrowing>
      ))}
    </div>
  )
}
