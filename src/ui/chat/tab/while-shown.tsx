import { Activity, type ReactNode, useState } from 'react'

/**
 * Mounts its children when they are first shown. Hidden again, they keep their state, but their effects and store
 * subscriptions end, so a chat in the background draws nothing while its agent streams.
 */
export function WhileShown({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  const [wasShown, setWasShown] = useState(isShown)
  if (isShown && !wasShown) setWasShown(true)
  return wasShown && <Activity mode={isShown ? 'visible' : 'hidden'}>{children}</Activity>
}
