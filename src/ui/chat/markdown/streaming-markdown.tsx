import type { MarkdownToJSX } from 'markdown-to-jsx/react'
import { useState } from 'react'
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

/** A link or footnote may refer to a definition in another block, so such a text is parsed whole when it is finished. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/m

/** While the text grows, only its last block is parsed again. The blocks stay, and with them what is selected there. */
export function StreamingMarkdown({ text, isStreaming, components }: Props) {
  const [hasGrown] = useState(isStreaming)
  const isSplit = isStreaming || (hasGrown && !DEFINITION.test(text))
  const blocks = isSplit ? splitSettledBlocks(text) : [text]
  return (
    <div className={styles.blocks}>
      {blocks.map((block, index) => {
        const isGrowing = isStreaming && index === blocks.length - 1
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever appended.
          <IsGrowing key={index} value={isGrowing}>
            <IsUnfinished value={isStreaming}>
              {/* A chat is read out as it grows, and would be word by word. */}
              <Markdown components={components} isHidden={isGrowing}>
                {block}
              </Markdown>
            </IsUnfinished>
          </IsGrowing>
        )
      })}
    </div>
  )
}
