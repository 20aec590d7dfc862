/*
 * Shows the port and the token of the HTTP bridge and lets the user change both. The port is typed
 * into a number row, whereas the token is read-only and can just be revealed, copied or replaced
 * by a random one. Both values come in as props; the component's own state covers nothing but the
 * visibility of the token and a running replacement.
 */
import { Group, TextInput } from '@mantine/core'
import { Banner, IconButton } from '@ui/shell'
import { Eye, EyeOff, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { CopyButton } from '../form/copy-button'
import styles from '../form/form.module.css'
import { NumberRow } from '../form/setting-rows'
import { SettingsCard, SettingsRow, SettingsSection } from '../form/settings-layout'
import { saveSettings } from '../global-settings-store'

/** Settings of the HTTP bridge through which agents in a sandbox reach Ivra's tools. */
export function BridgeHttpSection({ port, token }: { port: number; token: string }) {
  // Starts out false on each mount, so a revealed token is masked again when the user returns to
  // the page.
  const [isRevealed, setRevealed] = useState(false)
  const [isRegenerating, setRegenerating] = useState(false)

  function regenerate() {
    setRegenerating(true)
    // The new token is not set locally; the field changes when the `token` prop does. `finally`
    // stops the spinner after a failed save too.
    void saveSettings({ bridgeHttpToken: crypto.randomUUID() }).finally(() => setRegenerating(false))
  }
  // Copying takes the token from the prop, so it works while the field is masked.
  const buttons = (
    <Group gap={2} wrap="nowrap">
      <IconButton
        icon={isRevealed ? EyeOff : Eye}
        label={isRevealed ? 'Hide token' : 'Show token'}
        size="xs"
        onClick={() => setRevealed(!isRevealed)}
      />
      <CopyButton text={token} label="Copy token" />
      <IconButton icon={RefreshCw} label="Regenerate token" size="xs" spinning={isRegenerating} onClick={regenerate} />
    </Group>
  )
  // The port range leaves out the numbers below 1024, which Unix-like systems often reserve for
  // privileged processes, and ends at 65535, the highest TCP port.
  return (
    <SettingsSection
      title="Bridge HTTP (Docker Sandboxes)"
      description="After changing the port or the token, restart the agents that are running in a sandbox."
    >
      <SettingsCard>
        <NumberRow
          label="Port"
          description="HTTP port for the bridge endpoint"
          min={1024}
          max={65535}
          value={port}
          onSave={(bridgeHttpPort) => saveSettings({ bridgeHttpPort })}
        />
        <SettingsRow label="Token" stacked>
          {(id) => (
            <TextInput
              id={id}
              readOnly
              type={isRevealed ? 'text' : 'password'}
              className={styles.mono}
              value={token}
              rightSection={buttons}
              rightSectionWidth={72}
            />
          )}
        </SettingsRow>
      </SettingsCard>
      <Banner tone="neutral">
        Enables MCP connectivity from Docker sandboxes. Token is stored in the application database. Each agent gets one
        of its own, which is made from it and is valid for the agent's tab only.
      </Banner>
    </SettingsSection>
  )
}
