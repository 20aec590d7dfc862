import { useViewStore } from '@ui/session/tabs'
import { lazyComponent } from '@ui/shell'
import { useState } from 'react'

const WorkflowEditorView = lazyComponent(() => import('../workflow-editor/workflow-editor-view'))

/** Loads the editor when it is first shown, and keeps it from then on. */
export function WorkflowEditorPane() {
  const isShown = useViewStore(({ activeView }) => activeView === 'workflow-editor')
  const [wasShown, setWasShown] = useState(false)
  if (isShown && !wasShown) setWasShown(true)
  return wasShown && <WorkflowEditorView />
}
