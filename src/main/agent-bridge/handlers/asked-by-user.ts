import { git } from '@main/core/git/git'
import type { Providers } from '@main/integrations'
import type { TabRow } from '@main/projects'
import type { TrackerParams } from '@shared/issues'
import { parseLaunchParams } from '@shared/launch-params'
import type { WorkBase } from '@shared/work-base'
import type { InternalNeeds } from './internal-method'

interface ReviewNeeds {
  agents: Pick<InternalNeeds['agents'], 'userActs'>
  providers: Pick<Providers, 'withSourceControl'>
}

/** The commands that set up a part of the project, with the folder that the user has asked them to change. */
const SET_UP_FOLDERS = new Map([
  ['connect-tracker', '.ivra'],
  ['custom-workflow', '.ivra'],
  ['guardrail', '.ivra'],
  ['run-config', '.ivra'],
  ['permissions', '.claude'],
  ['setup-devcontainer', '.devcontainer'],
])

/**
 * Whether this is the pull request of a review in which the user has written to the agent. An opened review alone says
 * nothing: its agent reads comments that anybody can write.
 */
export async function isReviewedByUser(
  { agents, providers }: ReviewNeeds,
  tab: TabRow,
  params: TrackerParams & { pr_number?: unknown },
): Promise<boolean> {
  const issue = Number(tab.dispatched_issue_number)
  if (!issue || commandOfUser(tab) !== 'human-review' || !agents.userActs.hasWritten(tab.id)) return false
  // The tab's own record of its pull request follows what the agent works with.
  const finding = providers.withSourceControl(params, (_, pullRequests) => pullRequests.find(issue))
  const own = await finding.catch(() => null)
  return own?.prNumber === Number(params.pr_number)
}

/** Whether a push brings nothing but the files that the user has opened the tab for. */
export async function isRequestedSetUp(
  tab: TabRow,
  worktree: string,
  { isRemote }: WorkBase,
  { branch, into }: { branch: string; into: string },
): Promise<boolean> {
  const folder = SET_UP_FOLDERS.get(commandOfUser(tab))
  if (!folder) return false
  const range = `${isRemote ? 'refs/remotes/origin' : 'refs/heads'}/${into}...refs/heads/${branch}`
  const others = [':/', `:(top,exclude)${folder}`]
  const { code } = await git(worktree, ['diff', '--quiet', range, '--', ...others], { allow: [0, 1, 128] })
  return code === 0
}

/** The command with which the user has opened the tab; empty when an agent has chosen it. */
function commandOfUser({ launch_params, command }: TabRow): string {
  const { commandPath = command ?? '', isChosenByAgent } = parseLaunchParams(launch_params)
  if (isChosenByAgent) return ''
  const name = commandPath.replace(/^.*\/|\.md$/g, '')
  return name.toLowerCase().replaceAll('_', '-')
}
