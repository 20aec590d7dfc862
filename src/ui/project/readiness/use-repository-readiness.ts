import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { CredentialService, type GetCredentialsResponse } from '@shared/schema/havrindel/v1/credential_pb'
import { ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { type Repository, RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService, type ReadIvraDirectoryResponse } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { callsOf, type LaunchPhases, useIvraCapabilitiesStore } from '@ui/shell'
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useBoardStore } from '../board/board-store'
import { useCustomWorkflowStore } from '../custom-workflow-store'
import { useSettingsStore } from '../settings-store'
import { accountNeeds, gitHubHostFor } from './account-needs'
import { type Findings, useReadinessStore } from './readiness-store'
import { useVcsUsername, type VcsUsername } from './use-vcs-username'

/** The problems that the user must solve before work on the project can start. */
interface RepositoryReadiness extends Findings {
  needsVcsUsername: boolean
  trackerProvider: string | null
}

export interface ProjectOfWindow {
  repo: Repository | null
  loading: boolean
  notFound: boolean
  readiness: RepositoryReadiness
  phases: Pick<LaunchPhases, 'repositoryLoaded' | 'configurationSynced'>
  /** Loads the project again. */
  recheck(): void
  vcsUsername: VcsUsername
}

type Configuration = Omit<ReadIvraDirectoryResponse, '$typeName' | '$unknown'>

const projects = callsOf(RepositoryWindowService)
const ivraDirectory = callsOf(IvraDirectoryService)
const accounts = callsOf(CredentialService)
const remotes = callsOf(ReadinessService)

const add = (findings: Partial<Findings>) => useReadinessStore.setState(findings)

/** Loads the project of a window, hands its workflow to the stores and finds out what is missing. */
export function useRepositoryReadiness(id: string, refreshTabs: () => unknown): ProjectOfWindow {
  const [repo, setRepo] = useState<Repository | null>(null)
  const [loading, setLoading] = useState(true)
  const [notFound, setNotFound] = useState(false)
  const [reloads, setReloads] = useState(0)
  const findings = useReadinessStore()
  const trackerProvider = useBoardStore(({ workflow }) => workflow?.tracker?.provider || null)

  const keep = useCallback((project: Repository) => {
    setRepo(project)
    // Every later settings update must include the project's name and user name.
    useSettingsStore.getState().loadRepoSettings(project)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies(reloads): a recheck loads the project again.
  useEffect(() => {
    let isCurrent = true
    const load = async () => {
      const { repositories } = await projects.listRepositories({})
      if (!isCurrent) return
      const project = repositories.find((one) => one.id === id)
      setNotFound(!project)
      if (project) {
        keep(project)
        WindowBridge.setWindowTitle(project.name)
        // The list does not wait for a disk that is slow to answer, such as a network disk that is away.
        if (!project.directoryExists && (await WindowBridge.fileExists(project.directoryPath))) {
          if (isCurrent) setReloads((count) => count + 1)
          return
        }
        if (!isCurrent) return
        void useIvraCapabilitiesStore.getState().init(project.directoryPath)
      }
      if (project?.hasIvraDirectory) await examine(project)
      if (isCurrent) setLoading(false)
    }
    const examine = async ({ directoryPath, isReadyToWork }: Repository) => {
      const [configuration, known] = await Promise.all([
        readDirectory(directoryPath),
        isReadyToWork ? accounts.getCredentials({}) : undefined,
      ])
      if (!isCurrent) return
      add(takeWorkflow(configuration, id))
      if (!known) return
      add(assessAccounts(known, id, null))
      // The remote's host is asked as well, and a slow one must not keep the window from opening.
      const detected = remotes.detectRemote({ directoryPath }).then(({ found, provider }) => {
        if (isCurrent && found && provider) add(assessAccounts(known, id, provider))
      })
      detected.catch(() => {})
    }

    leaveOtherProject(id)
    setRepo((before) => (before?.id === id ? before : null))
    add(useReadinessStore.getInitialState())
    setLoading(true)
    void load()
    return () => {
      isCurrent = false
    }
  }, [id, reloads, keep])

  useEffect(() => {
    // Until they are loaded, the pages go by the defaults.
    useSettingsStore
      .getState()
      .loadSettings()
      .catch(() => {})
  }, [])

  const vcsUsername = useVcsUsername(repo, keep)
  const directoryPath = repo?.directoryPath
  const level = useIvraCapabilitiesStore(({ honoredCapabilityLevel }) => honoredCapabilityLevel)
  const onRead = useEffectEvent(async () => {
    await refreshTabs()
    if (!repo || repo.isReadyToWork) return
    // The project was set up after it was loaded.
    const { repositories } = await projects.listRepositories({})
    const project = repositories.find((one) => one.id === repo.id)
    if (!project || !isShown(project)) return
    keep(project)
    await readAccounts(project)
  })
  const [edits, setEdits] = useState(0)
  useEffect(
    () =>
      WindowBridge.ivraDirectory.onWorkflowChange(() => {
        void useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
        setEdits((count) => count + 1)
      }),
    [],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies(edits): an edited workflow is read again.
  useEffect(() => {
    if (!directoryPath || level < CapabilityLevel.TEAM) return
    let isCurrent = true
    const read = async () => {
      const configuration = await readDirectory(directoryPath)
      if (!isCurrent) return
      add(takeWorkflow(configuration, id))
      await onRead()
    }
    read().catch(() => {})
    return () => {
      isCurrent = false
    }
  }, [id, directoryPath, level, edits])

  function recheck(): void {
    // The project may have got another directory, and the main process must watch that one.
    void WindowBridge.openRepositoryWindow(id)
    setReloads((count) => count + 1)
  }

  const onFocus = useEffectEvent(async () => {
    if (level < CapabilityLevel.TEAM) void useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
    if (!repo || loading) return
    if (!repo.directoryExists || !repo.isGitRepository || findings.deletedDirectoryPath) {
      // Its disk may have been mounted again, or another window has opened the project at its new place.
      const { repositories } = await projects.listRepositories({})
      const isUsable = repositories.some((one) => one.id === repo.id && one.directoryExists && one.isGitRepository)
      if (isShown(repo) && isUsable) recheck()
      return
    }
    const exists = await WindowBridge.fileExists(repo.directoryPath)
    if (!exists && isShown(repo)) add({ deletedDirectoryPath: repo.directoryPath })
  })
  useEffect(() => {
    const check = () => void onFocus()
    window.addEventListener('focus', check)
    return () => window.removeEventListener('focus', check)
  }, [])

  const onCapabilityChange = useEffectEvent(() => repo && readAccounts(repo))
  useEffect(() => WindowBridge.onCapabilityLevelChanged(() => void onCapabilityChange()), [])

  return {
    repo,
    loading,
    notFound,
    readiness: { ...findings, trackerProvider, needsVcsUsername: repo?.vcsUsername === '' },
    phases: { repositoryLoaded: repo !== null || notFound, configurationSynced: !loading },
    recheck,
    vcsUsername,
  }
}

/** The window must also open when the folder cannot be read, and say so. */
function readDirectory(directoryPath: string): Promise<Configuration> {
  return ivraDirectory
    .readIvraDirectory({ directoryPath })
    .catch((error: Error) => ({ errors: [error.message], fileErrors: [error.message], isWorkflowMissing: false }))
}

/** The stores of a window hold one project, and the window may have shown another before. */
function leaveOtherProject(id: string): void {
  const { repoId } = useSettingsStore.getState()
  if (repoId === null || repoId === id) return
  useBoardStore.setState(useBoardStore.getInitialState())
  useCustomWorkflowStore.getState().setCustomWorkflows(undefined)
}

const isShown = ({ id }: Repository) => useSettingsStore.getState().repoId === id

async function readAccounts(project: Repository): Promise<void> {
  if (!project.isReadyToWork) return
  const known = await accounts.getCredentials({})
  if (isShown(project)) add(assessAccounts(known, project.id, useReadinessStore.getState().scmProvider))
}

function takeWorkflow(configuration: Configuration, projectId: string): Partial<Findings> {
  const { errors, fileErrors, workflow, customWorkflows, isWorkflowMissing } = configuration
  if (workflow) useBoardStore.getState().setWorkflow(workflow, projectId)
  if (customWorkflows) useCustomWorkflowStore.getState().setCustomWorkflows(customWorkflows)
  const mistakes = errors.filter((error) => !fileErrors.includes(error))
  return { workflowValidationErrors: mistakes.length > 0 ? mistakes : null, fileErrors, isWorkflowMissing }
}

function assessAccounts(
  { credentials, unreadable }: GetCredentialsResponse,
  projectId: string,
  scmProvider: string | null,
): Partial<Findings> {
  const { workflow, setGitHubHost } = useBoardStore.getState()
  const trackerProvider = workflow?.tracker?.provider || null
  if (trackerProvider === 'github') setGitHubHost(gitHubHostFor(credentials, projectId))
  const needs = accountNeeds({ credentials, projectId, trackerProvider, scmProvider })
  return { scmProvider, areAccountsUnreadable: unreadable, ...needs }
}
