import { Text } from '@mantine/core'
import { useEffect, useState } from 'react'
import { createStore } from '../create-store'

const LOCK_PREFIX = 'unsaved-work:'

/** The warning about what closing this window would discard. */
export const useUnsavedWork = createStore<{ warning?: string }>(() => ({}))

/** Adds a warning to the questions before closing and quitting. Returns the function that removes it. */
export function warnBeforeClosing(warning: string): () => void {
  useUnsavedWork.setState({ warning })
  // Any window may ask about quitting. It can list this lock, which the browser releases when this window goes.
  let release = () => {}
  const released = new Promise<void>((resolve) => (release = resolve))
  void navigator.locks?.request(LOCK_PREFIX + warning, { mode: 'shared' }, () => released)
  return () => {
    useUnsavedWork.setState({ warning: undefined })
    release()
  }
}

/** The warning of this window, or with `ofAllWindows` that of any window. */
export function UnsavedWorkWarning({ ofAllWindows }: { ofAllWindows?: boolean }) {
  const own = useUnsavedWork((state) => state.warning)
  const [other, setOther] = useState<string>()
  useEffect(() => {
    if (!ofAllWindows) return
    void navigator.locks?.query().then(({ held }) => {
      setOther(held?.find(({ name }) => name?.startsWith(LOCK_PREFIX))?.name?.slice(LOCK_PREFIX.length))
    })
  }, [ofAllWindows])
  const warning = own ?? other
  if (!warning) return null
  return (
    <Text role="alert" c="var(--ivra-danger)">
      {warning}
    </Text>
  )
}
