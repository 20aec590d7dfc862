import { Button, Group, Text } from '@mantine/core'
import { askAbout, useProjectPrograms } from '@ui/project'

/** Where an earlier answer about the project's programs is looked up and changed. */
export function ProgramsSection({ onReview }: { onReview(): void }) {
  const programs = useProjectPrograms((state) => state.programs)
  if (programs.length === 0) return null
  const allowed = programs.filter(({ isAllowed }) => isAllowed).length
  const some = `Agents may use ${allowed} of the ${programs.length} things that the project's files ask for.`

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
        {allowed === programs.length && 'Agents may run the programs that the project’s files name.'}
        {allowed === 0 && 'Agents work without the programs that the project’s files name.'}
        {allowed > 0 && allowed < programs.length && some}
      </Text>
    </section>
  )
}
