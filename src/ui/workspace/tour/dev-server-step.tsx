/*
 * Brings the demo app's dev server up and lets the user open it. On mount an effect asks for a
 * port and then polls it, while the state grows from empty to a port and then to a port that is
 * up. The content reads that state: a spinner gives way to the launch button, and Continue is
 * enabled at the same moment.
 */
import { Button, Loader } from '@mantine/core'
import { openInBrowser, tellFailure } from '@ui/shell'
import { useEffect, useState } from 'react'
import { ensureDevServer } from './dev-server'
import styles from './tour.module.css'
import { useTourStore } from './tour-store'

const TOUR_DEV_SERVER_POLL_MS = 1500

export function TourDevServerStepContent() {
  const { port, isUp } = useDevServer()
  // Only moves the emphasis from Launch Browser to Continue. Continue depends on isUp alone, so
  // the browser may be left unopened.
  const [isLaunched, setLaunched] = useState(false)

  function launchBrowser() {
    openInBrowser(`http://localhost:${port}`)
    setLaunched(true)
  }

  return (
    <>
      <p>Run configurations launch your project. We are starting the shopping cart app for you.</p>
      <p>Test the three new features:</p>
      <ul>
        <li>Changing quantity</li>
        <li>Removing items</li>
        <li>Choosing shipping method</li>
      </ul>
      {isUp ? (
        <Button fullWidth variant={isLaunched ? 'default' : 'filled'} onClick={launchBrowser}>
          Launch Browser
        </Button>
      ) : (
        <div className={styles.starting} role="status">
          <Loader size={14} />
          Starting dev server{port && ` on port ${port}`}...
        </div>
      )}
      <Button
        fullWidth
        variant={isLaunched ? 'filled' : 'default'}
        disabled={!isUp}
        onClick={useTourStore.getState().advanceStep}
      >
        Continue
      </Button>
    </>
  )
}

function useDevServer() {
  const [server, setServer] = useState<{ port?: number; isUp?: boolean }>({})
  useEffect(() => {
    // Cleared on unmount, which ends the polling after the probe or pause in progress. The server
    // itself keeps running.
    let isShown = true
    async function startAndProbe() {
      const port = await ensureDevServer()
      setServer({ port })
      while (isShown) {
        // A rejected probe counts as "not up yet", so it leads to another try and not to the error
        // message below.
        if (await WindowBridge.net.probePort(port).catch(() => false)) return setServer({ port, isUp: true })
        await new Promise((resolve) => setTimeout(resolve, TOUR_DEV_SERVER_POLL_MS))
      }
    }
    startAndProbe().catch(tellFailure('The dev server could not be started'))
    return () => {
      isShown = false
    }
  }, [])
  return server
}
