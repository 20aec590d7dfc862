import { Loader, Menu } from '@mantine/core'
import { useClipboard } from '@mantine/hooks'
import { documentComponents, StreamingMarkdown } from '@ui/chat'
import type { AgentTab } from '@ui/project'
import { type ComposedArtifact, useArtifactStore, useTabArtifacts } from '@ui/session/conversation'
import { IconButton } from '@ui/shell'
import { Check, ChevronDown, Copy, FileText } from 'lucide-react'
import { type UIEvent, useLayoutEffect, useRef } from 'react'
import styles from './artifact-panel.module.css'

const ARTIFACT_FOLLOW_THRESHOLD_PX = 50

const titleOf = ({ title }: ComposedArtifact) => title || 'Untitled'

/** The document that a tab's agent has composed or is still writing. */
export default function ArtifactPanel({ tab }: { tab: AgentTab }) {
  const { artifacts, activeArtifact: active } = useTabArtifacts(tab.id)
  const { copy, copied } = useClipboard({ timeout: 2000 })
  if (!active) return null
  // A later artifact of the same title is a revision, and takes the place of the earlier one.
  const latestByTitle = new Map(artifacts.map((artifact) => [titleOf(artifact), artifact.id]))

  return (
    <>
      <header className={styles.header}>
        <FileText size={14} aria-hidden />
        {latestByTitle.size === 1 ? (
          <h2>{titleOf(active)}</h2>
        ) : (
          <Menu position="bottom-start">
            <Menu.Target>
              <button type="button" className={`quiet-button ${styles.picker}`}>
                <h2>{titleOf(active)}</h2>
                <ChevronDown size={13} aria-hidden />
              </button>
            </Menu.Target>
            <Menu.Dropdown miw={200} maw={420}>
              {[...latestByTitle].map(([title, id]) => (
                <Menu.Item
                  key={title}
                  fw={title === titleOf(active) ? 600 : undefined}
                  onClick={() => useArtifactStore.getState().setActiveArtifact(tab.id, id)}
                >
                  {title}
                </Menu.Item>
              ))}
            </Menu.Dropdown>
          </Menu>
        )}
        <IconButton
          icon={copied ? Check : Copy}
          label="Copy content"
          className={styles.copy}
          disabled={!active.content}
          onClick={() => copy(active.content)}
        />
      </header>
      <ArtifactBody key={active.id} artifact={active} />
    </>
  )
}

function ArtifactBody({ artifact: { title, content, isStreaming } }: { artifact: ComposedArtifact }) {
  const body = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  function onScroll({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent) {
    follows.current = scrollHeight - scrollTop - clientHeight <= ARTIFACT_FOLLOW_THRESHOLD_PX
  }
  useLayoutEffect(() => {
    if (isStreaming && content && follows.current) body.current?.scrollTo({ top: body.current.scrollHeight })
  }, [content, isStreaming])

  return (
    <div ref={body} className={styles.body} onScroll={onScroll} tabIndex={-1}>
      {isStreaming && !content ? (
        <Loader size="xs" color="gray" aria-label="Writing" />
      ) : (
        <article data-streaming={isStreaming || undefined}>
          <StreamingMarkdown
            text={stripLeadingTitle(content, title)}
            isStreaming={isStreaming}
            components={documentComponents}
          />
        </article>
      )}
    </div>
  )
}

/** The panel's header shows the title already. */
function stripLeadingTitle(content: string, title: string): string {
  const [heading = '', text] = /^\s*#[ \t]+(.*)[\r\n]*/.exec(content) ?? []
  return title && text?.trim().toLowerCase() === title.trim().toLowerCase() ? content.slice(heading.length) : content
}
