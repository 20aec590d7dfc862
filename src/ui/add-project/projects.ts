import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { callsOf, setUpNewProject, useIvraCapabilitiesStore } from '@ui/shell'
import type { TrackerPreference } from './trackers'

const projects = callsOf(RepositoryWindowService)

/** Opens a project's window. */
export type OpenProject = (projectId: string, tracker?: TrackerPreference) => void

interface NewProject {
  directory: string
  name?: string
  tracker?: TrackerPreference
  /** Lets agents run the usual commands without asking. */
  mergePermissions: boolean
}

export async function directoryExists(directoryPath: string): Promise<boolean> {
  return (await projects.validateGitDirectory({ directoryPath })).directoryExists
}

export const isProject = async (directory: string) => (await findProject(directory)) !== undefined

/** Makes a directory a git repository that holds all its files in a first commit. */
export async function initializeRepository(directoryPath: string, unexplained: string): Promise<void> {
  const { success, error } = await projects.initializeGitRepository({ directoryPath })
  if (!success) throw new Error(error || unexplained)
}

/** Opens the project of a repository that is set up for Ivra, and adds it when it is new. */
export async function openConfiguredProject(directory: string, open: OpenProject): Promise<void> {
  const existing = await findProject(directory)
  open(existing?.id ?? (await createProject(directory)))
}

/** Opens the new project at once and sets up its `.ivra` directory meanwhile. One that exists is opened instead. */
export async function addProject({ directory, name, tracker, mergePermissions }: NewProject, open: OpenProject) {
  const existing = await findProject(directory)
  if (existing) {
    open(existing.id)
    throw new Error(`There's already a project using this directory: ${existing.name}`)
  }
  open(await createProject(directory, name), tracker)
  await setUpNewProject(directory, mergePermissions)
  await useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
}

/** Without an answer the project counts as new; adding it then tells whether it is. */
async function findProject(directory: string) {
  const { repositories } = await projects.listRepositories({}).catch(() => ({ repositories: [] }))
  return repositories.find(({ directoryPath }) => directoryPath === directory)
}

async function createProject(directoryPath: string, name?: string): Promise<string> {
  const { username } = await projects.resolveVcsUsername({ directoryPath })
  try {
    const { repository } = await projects.createRepository({
      directoryPath,
      name: name || undefined,
      vcsUsername: username || undefined,
    })
    if (!repository?.id) throw new Error('Repository creation failed')
    return repository.id
  } catch (error) {
    if (!/unique|duplicate/i.test(String(error))) throw error
    // Another window was faster.
    const added = await findProject(directoryPath)
    if (added) return added.id
    throw new Error('This repository has already been added.', { cause: error })
  }
}
