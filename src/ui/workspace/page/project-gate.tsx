import { Button, Text } from '@mantine/core'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import type { ProjectOfWindow } from '@ui/project'
import { useTabs } from '@ui/session/tabs'
import {
  type AddProjectScreen,
  AgreementGate,
  LaunchSequence,
  launchSteps,
  SetupCommitBanner,
  TitleBar,
  tellFailure,
  useIvraCapabilitiesStore,
  whenSetUp,
} from '@ui/shell'
import { Suspense } from 'react'
import styles from './project-gate.module.css'
import { SilentFolderBanner } from './silent-folder-banner'

/** The page that the window shows in place of the project. */
type Gate = 'launch' | 'not-found' | 'agreement' | 'add-project'

interface Opening {
  project: ProjectOfWindow
  level: CapabilityLevel
  /** Whether all data that the choice of the gate depends on has been loaded. */
  isReady: boolean
  /** Whether the user has seen the last launch step complete. */
  isSettled: boolean
}

export function gateOf({ project, level, isReady, isSettled }: Opening): Gate | undefined {
  const { repo, loading, notFound, readiness } = project
  if (notFound && !loading) return 'not-found'
  if (!isReady || !repo) return 'launch'
  if (level < CapabilityLevel.LEGAL_AGREEMENT) return 'agreement'
  if (!repo.directoryExists || !repo.isGitRepository || readiness.deletedDirectoryPath) return 'add-project'
  return isSettled ? undefined : 'launch'
}

interface Props {
  gate: Gate
  project: ProjectOfWindow
  isReady: boolean
  AddProjectScreen: AddProjectScreen
}

export function ProjectGate(props: Props) {
  const { repo } = props.project
  return (
    <div className={`startup-frame ${styles.frame}`}>
      <TitleBar />
      {repo && <SilentFolderBanner directoryPath={repo.directoryPath} actions={<OpenAnotherProject />} />}
      <SetupCommitBanner />
      <div className="startup-body">
        <main className="startup-pane">
          <Content {...props} />
        </main>
      </div>
    </div>
  )
}

/** The window has no menu yet. */
function OpenAnotherProject() {
  const open = () => WindowBridge.browseAndAddProject().catch(tellFailure('The project could not be opened'))
  return (
    <Button size="compact-sm" variant="default" onClick={() => void open()}>
      Open Another Project…
    </Button>
  )
}

function Content({ gate, project, isReady, AddProjectScreen }: Props) {
  const refreshCapabilityLevel = useIvraCapabilitiesStore((store) => store.refreshCapabilityLevel)
  const { repo, phases, recheck } = project
  const loadProblem = useTabs((state) => state.loadProblem)
  const steps = launchSteps({ ...phases, projectOpened: true, agentsRestored: isReady })
  const error = loadProblem ? { stepKey: 'agents', message: explainLoadProblem(loadProblem) } : undefined
  const launch = <LaunchSequence steps={steps} error={error} />

  async function open(projectId: string, trackerPreference?: string) {
    if (projectId === repo?.id) return recheck()
    // The main process keeps what runs for a project with the window that it opened for it.
    await WindowBridge.openRepositoryWindow(projectId, {}, trackerPreference)
    // This page sets the new project up.
    if (await whenSetUp()) WindowBridge.confirmCloseWindow()
    // Brings this window to the front, where the user sees what is left to do.
    else if (repo) await WindowBridge.openRepositoryWindow(repo.id)
  }

  switch (gate) {
    case 'launch':
      return launch
    case 'not-found':
      return (
        <Text c="dimmed" m="auto">
          Repository not found.
        </Text>
      )
    case 'agreement':
      return <AgreementGate onComplete={refreshCapabilityLevel} />
    case 'add-project':
      return (
        <Suspense fallback={launch}>
          <AddProjectScreen onRepoCreated={open} errorMessage={problemOf(project)} />
        </Suspense>
      )
  }
}

function explainLoadProblem(reason: string): string {
  // The words of SQLite. The database is checked at each start.
  const advice = /malformed/.test(reason)
    ? 'Quit Ivra and start it again. It then offers to repair its database.'
    : 'Ivra keeps trying.'
  return `The agents could not be restored: ${reason.replace(/\.$/, '')}. ${advice}`
}

function problemOf({ repo, readiness }: ProjectOfWindow): string | undefined {
  if (!repo) return undefined
  const { directoryPath, directoryExists } = repo
  if (directoryExists && !readiness.deletedDirectoryPath) {
    return `${directoryPath} is no longer a git repository: its .git is gone or damaged. Bring it back, then return to this window.`
  }
  return `The directory ${directoryPath} no longer exists. If you have moved it, choose its new place with "New project". If Ivra has a project there already, move the folder back instead. If you clone it again, use the old place.`
}
