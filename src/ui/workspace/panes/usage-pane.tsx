import { useTabs, useViewStore } from '@ui/session/tabs'
import { UsageView } from '@ui/usage'
import { useState } from 'react'

/** Loads the view when it is first shown, and keeps it from then on. */
export function UsagePane() {
  const projectId = useTabs((state) => state.projectId)
  const isActive = useViewStore(({ activeView }) => activeView === 'usage')
  const [wasShown, setWasShown] = useState(false)
  if (isActive && !wasShown) setWasShown(true)
  return wasShown && <UsageView visible={isActive} repositoryWindowId={projectId} />
}
