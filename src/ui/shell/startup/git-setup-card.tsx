import { Button } from '@mantine/core'
import { ExternalLink } from 'lucide-react'
import { useIvraCapabilitiesStore } from '../capability/capability-store'
import { ShellCommand } from '../display/shell-command'
import { openInBrowser } from '../open-in-browser'
import { SetupCard } from './setup-card'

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
        onClick={() => openInBrowser('https://git-scm.com/downloads')}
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
        <ShellCommand key={key} label={`Copy ${key} command`} text={`git config --global ${key} "${example}"`} />
      ))}
      <Button size="md" mt="sm" loading={loading} onClick={refreshCapabilityLevel}>
        Re-check
      </Button>
    </SetupCard>
  )
}
