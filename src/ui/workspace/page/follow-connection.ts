import { notifications } from '@mantine/notifications'
import { refreshBoard } from '@ui/project'

const NOTICE = 'connection-lost'
const NOTICED_AFTER_MS = 1000

/** Shows a notice while the window cannot reach the main process. Returns the function that stops it. */
export function followConnection(): () => void {
  let notice: ReturnType<typeof setTimeout>
  const stop = WindowBridge.onConnectionChange((isOpen) => {
    clearTimeout(notice)
    if (isOpen) {
      notifications.hide(NOTICE)
      // Updates that were sent while the connection was down may be lost.
      void refreshBoard()
    } else notice = setTimeout(tell, NOTICED_AFTER_MS)
  })
  return () => {
    clearTimeout(notice)
    stop()
  }
}

function tell(): void {
  notifications.show({
    id: NOTICE,
    loading: true,
    title: 'Connection lost',
    message: 'Reconnecting to Ivra…',
    withCloseButton: false,
  })
}
