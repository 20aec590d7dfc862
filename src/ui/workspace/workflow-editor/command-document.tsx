/*
 * Renders the chosen command's prompt from the editor store, with plain text as Markdown and
 * templates as editable blocks, in the order of the segments. It keeps no state of its own: Retry
 * asks the store to load again, and the new document arrives through the subscriptions. While
 * loading, only the title and file are shown.
 */
import { Button } from '@mantine/core'
import { documentComponents, Markdown } from '@ui/chat'
import { EmptyState } from '@ui/shell'
import { CircleAlert } from 'lucide-react'
import { Fragment } from 'react'
import { selectCommand, useWorkflowEditor } from './editor-store'
import { TemplateBlock } from './template-block'
import { findNodeWithFile, WORKFLOW_TEMPLATE_MANIFEST } from './template-manifest'
import styles from './workflow-editor.module.css'

/** The chosen command's prompt. Its own text is read-only; its templates are blocks that can be edited. */
export function CommandDocument() {
  // Separate selectors keep this component from rendering at each edit, which changes only
  // `changes`.
  const commandFile = useWorkflowEditor((state) => state.commandFile)
  const document = useWorkflowEditor((state) => state.document)
  const selectedFile = useWorkflowEditor((state) => state.selectedFile)
  // A selected template takes the title over from the command; if the manifest does not list it,
  // its file stands in.
  const title = findNodeWithFile(WORKFLOW_TEMPLATE_MANIFEST, selectedFile ?? commandFile)?.name ?? selectedFile

  // The key on the scroller discards the scroll position and block state when another command is
  // chosen, while a refresh of the same command keeps them. Text segments of mere whitespace
  // render nothing.
  return (
    <div className={styles.document}>
      <div className={styles.title}>
        <h2>{title}</h2>
        <code>{selectedFile ?? commandFile}</code>
      </div>
      <div key={commandFile} className={styles.scroller}>
        {document.kind === 'failed' && (
          <EmptyState icon={CircleAlert} title="The prompt could not be loaded" description={document.message}>
            <Button variant="default" onClick={() => selectCommand(commandFile)}>
              Retry
            </Button>
          </EmptyState>
        )}
        {document.kind === 'loaded' && (
          <article className={styles.prompt}>
            {document.segments.map((segment, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the segments of a prompt keep their order.
              <Fragment key={index}>
                {segment.type === 'template' ? (
                  <TemplateBlock segment={segment} commandFile={commandFile} />
                ) : (
                  segment.content.trim() && <Markdown components={documentComponents}>{segment.content}</Markdown>
                )}
              </Fragment>
            ))}
          </article>
        )}
      </div>
    </div>
  )
}
