import { Code } from '@mantine/core'
import { Banner } from '@ui/shell'

/** For a directory with files that git has no commit of yet. */
export function FirstCommitNote() {
  return (
    <Banner>
      All files in this folder go into a first commit, private ones such as <Code>.env</Code> too. List what should stay
      out in <Code>.gitignore</Code> first.
    </Banner>
  )
}
