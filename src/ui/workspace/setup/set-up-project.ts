import { errorMessageOf } from '@shared/error-message'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { useBoardStore, useCustomWorkflowStore, useSettingsStore } from '@ui/project'
import { callsOf, tellSetupCommit, useIvraCapabilitiesStore } from '@ui/shell'

type SetupResult = { success: true } | { success: false; error: string }
export type CommitResult =
  { success: true; hasOrigin: boolean; pushed: boolean } | { success: false; error: string; command?: string }

const ivraDirectory = callsOf(IvraDirectoryService)

/** Creates the project's `.ivra` directory and loads its workflows. The set-up goes on until `leaveSetup`. Never rejects. */
export async function handleSetupLocal(directoryPath: string, mergePermissions: boolean): Promise<SetupResult> {
  useIvraCapabilitiesStore.setState({ isHeld: true })
  const result = await createConfiguration(directoryPath, mergePermissions).catch((error) => {
    return { success: false, error: errorMessageOf(error) || 'Setup failed' } as const
  })
  if (!result.success) useIvraCapabilitiesStore.setState({ isHeld: false })
  return result
}

async function createConfiguration(directoryPath: string, mergeRecommendedPermissions: boolean): Promise<SetupResult> {
  const synced = await ivraDirectory.syncIvraDirectory({ directoryPath, mergeRecommendedPermissions })
  const { valid, errors, workflow, customWorkflows } = synced
  if (!valid) return { success: false, error: errors.join(', ') || 'Setup failed' }
  if (workflow) useBoardStore.getState().setWorkflow(workflow, useSettingsStore.getState().repoId ?? undefined)
  if (customWorkflows) useCustomWorkflowStore.getState().setCustomWorkflows(customWorkflows)
  return { success: true }
}

/** Commits the set-up files, and pushes them when there is an origin. Never rejects. */
export async function handleCommitSetup(directoryPath: string): Promise<CommitResult> {
  try {
    const outcome = await ivraDirectory.commitSetupChanges({ directoryPath })
    const { success, hasOrigin, pushed, error, command } = outcome
    if (!success) return { success, error: error || 'Commit failed', command }
    // The board may replace the checklist, and what it says, at once.
    tellSetupCommit(outcome, directoryPath)
    await leaveSetup()
    return { success, hasOrigin, pushed }
  } catch (error) {
    return { success: false, error: errorMessageOf(error) || 'Commit failed' }
  }
}

/** Lets the board replace the checklist. */
export function leaveSetup(): Promise<void> {
  useIvraCapabilitiesStore.setState({ isHeld: false })
  return useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
}
