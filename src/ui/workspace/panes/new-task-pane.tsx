/*
 * Mounts the new-task launcher afresh whenever the store's `launcherKey` changes.
 */
import { useViewStore } from '@ui/session/tabs'
import { NewTaskLauncher } from '../new-task'

export function NewTaskPane() {
  const launcherKey = useViewStore((state) => state.launcherKey)
  return <NewTaskLauncher key={launcherKey} />
}
