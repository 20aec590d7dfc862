import type { findProject, TabRow } from '@main/projects'
import { readDefaultBranch } from '@main/projects/workflow'

export type BranchAction = 'Merge' | 'Push'

/** The commands whose agents change the default branch because the user has told them to in their chat. */
const LED_BY_USER: Record<BranchAction, string[]> = {
  Merge: ['human-review'],
  Push: [
    ...['human-review', 'connect-tracker', 'custom-workflow', 'guardrail'],
    ...['permissions', 'run-config', 'setup-devcontainer'],
  ],
}

/** Whether a tab's agent may merge or push into the default branch without asking the user. */
export function isLedByUser(tab: Pick<TabRow, 'launch_params' | 'command'>, action: BranchAction): boolean {
  return LED_BY_USER[action].includes(commandOfUser(tab))
}

/** The project's default branch, when the tab's agent must ask before it pushes there. */
export function findProtectedBranch(
  project: NonNullable<ReturnType<typeof findProject>>,
  tab: Pick<TabRow, 'launch_params' | 'command'>,
): string | undefined {
  const mayPush = project.agents_may_merge || isLedByUser(tab, 'Push')
  return mayPush ? undefined : readDefaultBranch(project.directory_path)
}

/** The command with which the user has opened the tab; empty when an agent has chosen it. */
function commandOfUser({ launch_params, command }: Pick<TabRow, 'launch_params' | 'command'>): string {
  const { commandPath = command ?? '', isChosenByAgent } = JSON.parse(launch_params || '{}')
  if (isChosenByAgent) return ''
  const name: string = commandPath.replace(/^.*\/|\.md$/g, '')
  return name.toLowerCase().replaceAll('_', '-')
}
