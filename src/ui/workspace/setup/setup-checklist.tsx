import { Anchor, Button, Loader, Text, Title } from '@mantine/core'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { useReadinessStore } from '@ui/project'
import { useTabs } from '@ui/session/tabs'
import { CodingAgentSetupCard, GitSetupCard, openInBrowser, useIvraCapabilitiesStore } from '@ui/shell'
import { launchCommand } from '../actions/launch-command'
import styles from './setup-checklist.module.css'
import { TeamSetup } from './team-setup'

const REMOTE_INSTRUCTIONS_URL =
  'https://docs.github.com/en/migrations/importing-source-code/using-the-command-line-to-import-source-code/adding-locally-hosted-code-to-github'

/** Stands in for the board until the project is set up. Shows one onboarding step at a time. */
export function SetupChecklist() {
  const directoryPath = useTabs((state) => state.directoryPath)
  const isKnown = useIvraCapabilitiesStore((state) => state.honoredCapabilityLevel !== CapabilityLevel.UNSPECIFIED)
  const step = useIvraCapabilitiesStore(({ activeStep }) => activeStep)
  const hasInvalidWorkflow = useReadinessStore(({ workflowValidationErrors }) => workflowValidationErrors !== null)
  if (!isKnown) return <Loader type="dots" aria-label="Loading" />
  if (!step) return <Text c="dimmed">All set! Your team is ready.</Text>
  // Both can be uninstalled after the start-up page has checked them.
  if (step.id === 'code-agent') return <CodingAgentSetupCard />
  if (step.id === 'git') return <GitSetupCard />
  // Setting the project up again would fail. The warning above names the mistakes.
  if (step.id === 'team' && hasInvalidWorkflow) return null
  return (
    <section className={styles.checklist}>
      <Title order={1}>{step.label}</Title>
      <div className={styles.card}>
        {step.description && <Text ta="center">{step.description}</Text>}
        {step.id === 'team' ? <TeamSetup directoryPath={directoryPath} /> : <ConnectRemote />}
      </div>
    </section>
  )
}

function ConnectRemote() {
  const initialMessage = 'Help me connect this Git repository to a GitHub remote'
  const connect = () => void launchCommand('collaborate', undefined, { initialMessage })
  return (
    <>
      <button type="button" className={styles.wholeCard} tabIndex={-1} aria-hidden onClick={connect} />
      <Button size="md" fullWidth onClick={connect}>
        Use Agent
      </Button>
      <Anchor component="button" pos="relative" onClick={() => openInBrowser(REMOTE_INSTRUCTIONS_URL)}>
        Instructions
      </Anchor>
    </>
  )
}
