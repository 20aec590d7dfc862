import { isFinished, type PrDetails } from '@shared/pull-requests'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useSettingsStore } from '@ui/project'
import { Banner } from '@ui/shell'

const TEXTS = {
  behind: 'The pull request has commits that this worktree lacks. Look at them under Changes before you merge.',
  ahead: 'This worktree has commits that are not in the pull request and will not be merged.',
}

/** Says when the files of a tab's worktree are not those that its pull request would merge. */
export function WorktreeNotice({ details, className }: { details: PrDetails; className?: string }) {
  // The worktree on this machine follows the one in the sandbox only now and then.
  const isSandboxed = useSettingsStore(({ repo }) => repo?.runtimeTarget === RuntimeTarget.DOCKER_SANDBOX)
  const { worktree = 'same' } = details
  if (worktree === 'same' || isSandboxed || isFinished(details)) return null
  return (
    <Banner tone="warning" className={className}>
      {TEXTS[worktree]}
    </Banner>
  )
}
