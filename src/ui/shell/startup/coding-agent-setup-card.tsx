import { Button, Group } from '@mantine/core'
import { ExternalLink } from 'lucide-react'
import { openInBrowser } from '../open-in-browser'
import { SetupCard } from './setup-card'

const agents = [
  { name: 'Claude Code', address: 'https://docs.anthropic.com/en/docs/claude-code/overview' },
  { name: 'OpenCode', address: 'https://opencode.ai' },
]

export function CodingAgentSetupCard() {
  return (
    <SetupCard
      title="Install a coding agent"
      text="Ivra uses your existing Claude / OpenCode CLI, settings, and account."
      hint="Install a coding agent, then return to this window"
    >
      <Group gap="sm" my="sm">
        {agents.map(({ name, address }) => (
          <Button
            key={name}
            size="md"
            variant="default"
            rightSection={<ExternalLink size={14} />}
            onClick={() => openInBrowser(address)}
          >
            {name}
          </Button>
        ))}
      </Group>
    </SetupCard>
  )
}
