import { useViewStore } from '@ui/session/tabs'
import { lazy, Suspense, useState } from 'react'

const WorkflowEditorView = lazy(() => import('../workflow-editor/workflow-editor-view'))

/** Loads the editor when it is first shown, and keeps it from then on. */
export function WorkflowEditorPane() {
  const isShown = useViewStore(({ activeView }) => activeView === 'workflow-editor')
  const [wasShown, setWasShown] = useState(false)
  if (isShown && !wasShown) setWasShown(true)
  return <Suspense>{wasShown && <WorkflowEditorView />}</Suspense>
}
