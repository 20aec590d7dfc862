import { VisuallyHidden } from '@mantine/core'
import type { ManifestNode } from '@shared/command-templates'
import { selectCommand, selectTemplate, useWorkflowEditor } from './editor-store'
import { shownChildrenOf } from './template-manifest'
import styles from './workflow-editor.module.css'

interface Props {
  node: ManifestNode
  /** The prompt file of the command that the node belongs to. */
  commandFile: string
}

/** Lists the node's children. */
export function WorkflowTemplateTree({ node, commandFile }: Props) {
  return (
    <ul>
      {shownChildrenOf(node).map((child) => (
        <li key={child.id} data-type={child.type}>
          <TreeItem node={child} commandFile={(child.type === 'command' && child.file) || commandFile} />
        </li>
      ))}
    </ul>
  )
}

function TreeItem({ node, commandFile }: Props) {
  const { type, name, file = '' } = node
  const isSelected = useWorkflowEditor(
    (state) => state.commandFile === commandFile && (state.selectedFile ?? commandFile) === file,
  )
  const isChanged = useWorkflowEditor(({ changes }) => changes.has(file))
  const row = { className: styles.row, 'aria-current': isSelected || undefined }

  if (type === 'template') {
    return (
      <button type="button" {...row} onClick={() => selectTemplate(commandFile, file)}>
        <span className={styles.dot} data-changed={isChanged || undefined} aria-hidden>
          ●
        </span>
        {name}
        {isChanged && <VisuallyHidden> (changed)</VisuallyHidden>}
      </button>
    )
  }
  return (
    <>
      {type === 'command' ? (
        <button type="button" {...row} onClick={() => selectCommand(commandFile)}>
          {name}
        </button>
      ) : (
        <div className={styles.row}>{name}</div>
      )}
      <WorkflowTemplateTree node={node} commandFile={commandFile} />
    </>
  )
}
