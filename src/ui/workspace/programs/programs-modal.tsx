import { Button, Code, Group, Modal, Stack, Text } from '@mantine/core'
import { isNeededByOpenCode } from '@shared/project-programs'
import { answerPrograms, askAbout, useProjectPrograms } from '@ui/project'
import { tellFailure, useLastValue } from '@ui/shell'
import { ProgramList } from './program-list'

/** Asks whether agents may run what the project's own files name. Without an answer, a banner remains. */
export function ProgramsModal({ isHeldBack }: { isHeldBack: boolean }) {
  const asked = useProjectPrograms((state) => state.asked)
  const opened = asked.length > 0 && !isHeldBack
  const shown = useLastValue(opened ? asked : null)
  const answer = (isAllowed: boolean) => {
    if (opened) answerPrograms(isAllowed).catch(tellFailure('Your answer could not be saved'))
  }
  return (
    <Modal
      opened={opened}
      title="Let agents run this project's own programs?"
      size={600}
      withCloseButton={false}
      closeOnClickOutside={false}
      onClose={() => askAbout([])}
    >
      {/* The dialog opens by itself, and a key that was meant for a message must not answer it. */}
      <Stack gap="md" data-autofocus tabIndex={-1} style={{ outline: 'none' }}>
        <Text>
          Files in this project tell agents to run or use the following on your computer, without asking you. Allow it
          only if you trust everyone who can change the project.
        </Text>
        <ProgramList programs={shown ?? []} />
        <Text>
          {shown?.some(isNeededByOpenCode)
            ? 'OpenCode starts only if you allow it; Claude Code also works without it.'
            : 'Agents also work without it.'}{' '}
          You can change your answer in the project's settings; it applies to agents that start after it.
        </Text>
        <Text size="xs" c="dimmed">
          If this folder was not made by <Code>git clone</Code> but came as a copy or an archive, its{' '}
          <Code>.git/config</Code> can run programs too, whatever you choose here.
        </Text>
      </Stack>
      <Group justify="flex-end" gap="sm" mt="lg">
        <Button variant="default" onClick={() => answer(false)}>
          Don't Allow
        </Button>
        <Button onClick={() => answer(true)}>Allow</Button>
      </Group>
    </Modal>
  )
}
