import { Button, Group, Text } from '@mantine/core'
import { askAbout, useProjectPrograms } from '@ui/project'

/** Sums up the user's answers about the project's programs, with a button to change them. */
export function ProgramsSection({ onReview }: { onReview(): void }) {
  const programs = useProjectPrograms((state) => state.programs)
  if (programs.length === 0) return null
  const allowed = programs.filter(({ isAllowed }) => isAllowed).length
  const summary =
    (allowed === 0 && "Agents work without the programs that the project's files name.") ||
    (allowed === programs.length && "Agents may use the programs that the project's files name.") ||
    'You have allowed some of the programs. Agents whose files name another one work without all of them.'

  function review() {
    onReview()
    askAbout(programs)
  }
  return (
    <section aria-label="Programs of the project">
      <Group justify="space-between">
        <h3>Programs of the project</h3>
        <Button size="xs" variant="default" onClick={review}>
          Show Programs
        </Button>
      </Group>
      <Text c="dimmed" size="sm">
        {summary}
      </Text>
    </section>
  )
}
