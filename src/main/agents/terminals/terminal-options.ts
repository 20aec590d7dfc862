import type { DatabaseConnection } from '@main/core/database/connection'
import { findProject, findTab, type ProgramAnswers } from '@main/projects'
import { syncIvraDirectory } from '@main/projects/workflow'
import type { TerminalAgentOptions } from '@shared/terminals'
import { composeRestrictedStart, restrictedArguments } from '../claude/restricted-start'

interface OptionNeeds {
  connection: DatabaseConnection
  resourcesPath: string
  programAnswers: ProgramAnswers
}

/** What a page adds to the command line of the Claude Code that it starts in a tab's terminal. */
export async function composeTerminalOptions(
  { connection, resourcesPath, programAnswers }: OptionNeeds,
  tabId: string,
  worktreePath: string,
): Promise<TerminalAgentOptions> {
  await syncIvraDirectory({ directoryPath: worktreePath, resourcesPath }).catch(() => {})
  const project = findProject(connection, findTab(connection, tabId)?.repository_window_id ?? '')
  if (!project) throw new Error(`Tab not found: ${tabId}`)
  if ((await programAnswers.findForbidden(project.id, worktreePath)).length === 0) return { args: [], instructions: '' }
  const projectDirectory = project.directory_path
  const restricted = await composeRestrictedStart({ worktreePath, projectDirectory, resourcesPath })
  return { args: restrictedArguments(restricted), instructions: restricted.instructions }
}
