import { create } from '@bufbuild/protobuf'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import { withDirectoryPickerDefaults } from '@main/core/environment/directory-picker'
import { logger } from '@main/core/logging/logger'
import { type OfferDirectoryNeeds, offerDirectory } from '@main/core/startup/offer-directory'
import type { DesktopShell } from '@main/desktop/shell'
import {
  CreateRepositoryRequestSchema,
  RepositoryWindowService,
  ResolveVcsUsernameRequestSchema,
  ValidateGitDirectoryRequestSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import type { ProjectWindows } from './project-windows'

interface ProjectWindowRequestNeeds extends OfferDirectoryNeeds {
  shell: DesktopShell
  registry: ServiceRegistry
  projectWindows: Pick<ProjectWindows, 'open'>
}

/** Opens the windows of projects that pages ask for. */
export function registerProjectWindowRequests(needs: ProjectWindowRequestNeeds): void {
  const { shell, endpoint, registry, projectWindows } = needs

  endpoint.handle('openRepositoryWindow', (_window, repositoryId, bounds, trackerPreference) => {
    projectWindows.open(repositoryId, bounds, trackerPreference)
  })
  endpoint.handle('browseAndAddProject', async () => {
    const directory = await shell.chooseDirectory(withDirectoryPickerDefaults({}))
    if (!directory) return false
    const projectId = await tryFastAddProject(registry, directory).catch((error) => {
      logger.warn('repository', 'add', `${directory} could not be added at once: ${error.message}`)
    })
    if (projectId) projectWindows.open(projectId)
    else offerDirectory(directory, needs)
    return Boolean(projectId)
  })
}

/** Adds a directory as a project if there is nothing to ask the user, and returns the project's id. */
async function tryFastAddProject(registry: ServiceRegistry, directoryPath: string): Promise<string | undefined> {
  const projects = callsOf(registry, RepositoryWindowService)
  const found = await projects.validateGitDirectory(create(ValidateGitDirectoryRequestSchema, { directoryPath }))
  const { isGitRepository, isRepositoryRoot, isMainWorktree, hasInitialCommit } = found
  if (!isGitRepository || !isRepositoryRoot || !isMainWorktree || !hasInitialCommit) return undefined
  // Somebody else has set it up, so this user has not been asked yet what its agents may run.
  if (found.detectedProvider) return undefined

  const { username: vcsUsername } = await projects.resolveVcsUsername(
    create(ResolveVcsUsernameRequestSchema, { directoryPath }),
  )
  if (!vcsUsername) return undefined
  const request = create(CreateRepositoryRequestSchema, { directoryPath, vcsUsername })
  return (await projects.createRepository(request)).repository?.id
}
