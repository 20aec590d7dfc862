import { ActionIcon, Button, Tooltip } from '@mantine/core'
import { useClipboard } from '@mantine/hooks'
import { Check, Copy, ExternalLink } from 'lucide-react'
import { useIvraCapabilitiesStore } from '../capability/capability-store'
import { SetupCard } from './setup-card'
import styles from './setup-card.module.css'

export function GitSetupCard() {
  return useIvraCapabilitiesStore(({ gitInstalled }) => gitInstalled) ? <GitConfigureCard /> : <GitInstallCard />
}

function GitInstallCard() {
  return (
    <SetupCard
      title="Please Install Git"
      text="Ivra gives every agent its own Git branch and worktree, so their changes stay isolated, reviewable, and reversible."
      hint="Install Git, then return to this window"
    >
      <Button
        size="md"
        my="sm"
        rightSection={<ExternalLink size={14} />}
        onClick={() => WindowBridge.openExternal('https://git-scm.com/downloads')}
      >
        Install
      </Button>
    </SetupCard>
  )
}

function GitConfigureCard() {
  const { gitHasUserName, gitHasUserEmail, loading, refreshCapabilityLevel } = useIvraCapabilitiesStore()
  const missing = [
    ...(gitHasUserName ? [] : [{ key: 'user.name', example: 'Your Name' }]),
    ...(gitHasUserEmail ? [] : [{ key: 'user.email', example: 'you@example.com' }]),
  ]
  const these = missing.length === 1 ? 'this' : 'these'

  return (
    <SetupCard
      title="Please Configure Git"
      text={`Ivra attributes every commit to your Git identity. Run ${these} in your terminal, then click Re-check below.`}
    >
      {missing.map(({ key, example }) => (
        <Command key={key} name={key} text={`git config --global ${key} "${example}"`} />
      ))}
      <Button size="md" mt="sm" loading={loading} onClick={refreshCapabilityLevel}>
        Re-check
      </Button>
    </SetupCard>
  )
}

function Command({ name, text }: { name: string; text: string }) {
  const { copied, copy } = useClipboard({ timeout: 1500 })
  return (
    <div className={styles.command}>
      <code>{text}</code>
      <Tooltip label={copied ? 'Copied' : 'Copy'} openDelay={0}>
        <ActionIcon variant="subtle" color="gray" aria-label={`Copy ${name} command`} onClick={() => copy(text)}>
          {copied ? <Check size={14} color="var(--mantine-color-success)" /> : <Copy size={14} />}
        </ActionIcon>
      </Tooltip>
    </div>
  )
}
