import { Button } from '@mantine/core'
import { askAbout, selectUnansweredPrograms, useProjectPrograms } from '@ui/project'
import { Banner } from '@ui/shell'

/** Stays until the user has answered, for example when the branch that an agent works on brings other programs. */
export function ProgramsBanner() {
  const isWaiting = useProjectPrograms(
    (state) => state.asked.length === 0 && selectUnansweredPrograms(state).length > 0,
  )
  if (!isWaiting) return null
  const review = () => askAbout(selectUnansweredPrograms(useProjectPrograms.getState()))
  return (
    <Banner
      flush
      tone="warning"
      actions={
        <Button size="compact-sm" variant="default" onClick={review}>
          Show Programs
        </Button>
      }
    >
      Files of this project name programs that you have not allowed yet. Agents work without them.
    </Banner>
  )
}
