/*
 * Shows the code and the link of a running device sign-in, and a way back. The sign-in itself runs
 * elsewhere: this component only receives its details and reports a cancel. It also provides the
 * back link that the token views of the credential forms use.
 */
import { Anchor, Loader, Text } from '@mantine/core'
import { useClipboard } from '@mantine/hooks'
import { openInBrowser } from '@ui/shell'
import { useState } from 'react'
import styles from './credentials.module.css'
import type { DeviceFlowInfo } from './use-device-flow'

interface Props {
  info: DeviceFlowInfo
  onCancel: () => void
}

/** Leads the user through the sign-in on the service's page. */
export function DeviceFlowSteps({ info: { userCode, verificationUri }, onCancel }: Props) {
  // `copied` turns false again after 1.5 seconds, which brings back "Copy again". Copying happens
  // here only on a press, so the words "Code copied to clipboard" rely on a copy made before these
  // steps appear.
  const { copied, copy } = useClipboard({ timeout: 1500 })
  // Holds the spinner back until the user has followed the link; the waiting text is there from
  // the start.
  const [linkOpened, setLinkOpened] = useState(false)
  return (
    <>
      <ol className={styles.steps}>
        <li>
          Code copied to clipboard:
          <div>
            <code>{userCode}</code>
            <Anchor component="button" type="button" onClick={() => copy(userCode)}>
              {copied ? 'Copied' : 'Copy again'}
            </Anchor>
          </div>
        </li>
        <li>
          Open{' '}
          <Anchor
            href={verificationUri}
            onClick={(event) => {
              // Keeps the app's own window from navigating to the address, which is opened in the
              // browser instead. The `href` stays so that the element remains a real link.
              event.preventDefault()
              setLinkOpened(true)
              openInBrowser(verificationUri)
            }}
          >
            {verificationUri}
          </Anchor>
        </li>
        <li>
          <Text span role="status">
            Waiting for authorization…
          </Text>
          {linkOpened && <Loader size={12} ml={8} />}
        </li>
      </ol>
      <BackLink onClick={onCancel} />
    </>
  )
}

/**
 * The explicit button type matters because this is rendered inside forms, where a plain button
 * would submit.
 */
export function BackLink({ onClick }: { onClick: () => void }) {
  return (
    <Anchor component="button" type="button" onClick={onClick} className={styles.back}>
      ← Back
    </Anchor>
  )
}
