import type { MessageInitShape } from '@bufbuild/protobuf'
import {
  type Repository,
  RepositoryWindowService,
  type UpdateRepositoryRequestSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { type GlobalSettingsState, globalSettingsState, normalizeSettings } from '@ui/settings'
import { callsOf, createStore } from '@ui/shell'

export type RepoSettings = Pick<
  Repository,
  | 'continuousWork'
  | 'activitySidebarVisible'
  | 'hasEverCreatedIssue'
  | 'scmCredentialDeclined'
  | 'agentsMayMerge'
  | 'tourEnded'
  | 'sidebarWidth'
  | 'runtimeTarget'
  | 'dockerContext'
  | 'containerShutdownBehavior'
  | 'sandboxName'
  | 'sandboxDataDirectory'
  | 'openTerminalsInSandbox'
  | 'runCodeInSandbox'
>

/** The settings as a project window sees them: the application's and those of its own project. */
interface SettingsState extends GlobalSettingsState {
  // All null until the project is loaded.
  repo: RepoSettings | null
  repoId: string | null
  repoName: string | null
  repoVcsUsername: string | null

  loadRepoSettings(repository: Repository): void
  updateRepoSettings(
    id: string,
    changes: Omit<MessageInitShape<typeof UpdateRepositoryRequestSchema>, 'id'>,
  ): Promise<void>
  setSidebarVisibility(visible: boolean): Promise<void>
  setSidebarWidth(width: number): Promise<void>
  markHasIssues(): Promise<void>
  declineScmCredential(): Promise<void>
  markTourEnded(): Promise<void>
}

const calls = callsOf(RepositoryWindowService)

export const useSettingsStore = createStore<SettingsState>((set, get) => ({
  ...globalSettingsState(normalizeSettings, set, get),
  repo: null,
  repoId: null,
  repoName: null,
  repoVcsUsername: null,

  loadRepoSettings(repository) {
    set({
      repo: {
        continuousWork: repository.continuousWork,
        activitySidebarVisible: repository.activitySidebarVisible,
        hasEverCreatedIssue: repository.hasEverCreatedIssue,
        scmCredentialDeclined: repository.scmCredentialDeclined,
        agentsMayMerge: repository.agentsMayMerge,
        tourEnded: repository.tourEnded,
        sidebarWidth: repository.sidebarWidth,
        runtimeTarget: repository.runtimeTarget,
        dockerContext: repository.dockerContext,
        containerShutdownBehavior: repository.containerShutdownBehavior,
        sandboxName: repository.sandboxName,
        sandboxDataDirectory: repository.sandboxDataDirectory,
        openTerminalsInSandbox: repository.openTerminalsInSandbox,
        runCodeInSandbox: repository.runCodeInSandbox,
      },
      repoId: repository.id,
      repoName: repository.name,
      repoVcsUsername: repository.vcsUsername,
    })
  },

  async updateRepoSettings(id, changes) {
    const { repoName, repoVcsUsername } = get()
    const request = { id, name: repoName ?? '', vcsUsername: repoVcsUsername ?? '', ...changes }
    const { repository } = await calls.updateRepository(request)
    if (repository) get().loadRepoSettings(repository)
  },

  async setSidebarVisibility(activitySidebarVisible) {
    const { repoId, updateRepoSettings } = get()
    if (repoId) await updateRepoSettings(repoId, { activitySidebarVisible })
  },

  async setSidebarWidth(sidebarWidth) {
    const { repoId, updateRepoSettings } = get()
    if (repoId) await updateRepoSettings(repoId, { sidebarWidth })
  },

  async markHasIssues() {
    const { repo, repoId, updateRepoSettings } = get()
    if (repoId && !repo?.hasEverCreatedIssue) await updateRepoSettings(repoId, { hasEverCreatedIssue: true })
  },

  async declineScmCredential() {
    const { repoId, updateRepoSettings } = get()
    if (repoId) await updateRepoSettings(repoId, { scmCredentialDeclined: true })
  },

  async markTourEnded() {
    const { repo, repoId, updateRepoSettings } = get()
    if (repoId && !repo?.tourEnded) await updateRepoSettings(repoId, { tourEnded: true })
  },
}))
