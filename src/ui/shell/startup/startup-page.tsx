/*
 * Takes a starting window from boot to an open project. Each render gathers the capability store,
 * the boot progress and the snapshot into one state, `startupView` picks a view from it and
 * `Content` renders that view. Beside this, one-time effects follow the rising level: the page
 * reports that the menu is ready, then completes the start with a known project or turns to the
 * add-project screen.
 */
import { notifications } from '@mantine/notifications'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { type ComponentType, Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useIvraCapabilitiesStore } from '../capability/capability-store'
import { TitleBar } from '../frame/title-bar'
import { AgreementGate } from '../legal/agreement-gate'
import { useBootProgress, useBootSnapshot } from './boot-progress'
import { CodingAgentSetupCard } from './coding-agent-setup-card'
import { GitSetupCard } from './git-setup-card'
import { LaunchSequence } from './launch-sequence'
import { StartupCardShell } from './setup-card'
import { type StartupView, startupLevel, startupView } from './startup-view'

export type AddProjectScreen = ComponentType<{
  onRepoCreated(projectId: string, trackerPreference?: string): void
  errorMessage?: string
  initialDirectory?: string
}>

/** Leads the user from the start of the program to a project. */
export function StartupPage({ AddProjectScreen }: { AddProjectScreen: AddProjectScreen }) {
  const { honoredCapabilityLevel: honoredLevel, loading, repoPath, init } = useIvraCapabilitiesStore()
  const boot = useBootProgress()
  const snapshot = useBootSnapshot()
  const [addProject, setAddProject] = useState(false)
  const [offeredDirectory, setOfferedDirectory] = useState<string>()
  // A null `repoPath` counts as loading as well. Otherwise a level that is still UNSPECIFIED would
  // pass for an answer and bring up the agreement.
  const state = {
    honoredLevel,
    loading: loading || repoPath === null,
    snapshot,
    isBootWindow: WindowBridge.startup.isBootWindow,
    boot,
    addProject,
  }

  useOnce(true, () => void init())
  useOnce(honoredLevel > CapabilityLevel.NONE, () => WindowBridge.startup.menuReady())
  // `startupLevel` accepts the snapshot's level until the store has an answer, so a project can
  // open without waiting for it.
  useOnce(startupLevel(state) >= CapabilityLevel.REPOSITORY, async () => {
    // A directory from the menu goes before the last project. From the level REPOSITORY on, the
    // add-project view needs this flag.
    if (offeredDirectory) return setAddProject(true)
    const repoId = snapshot?.primaryRepoId ?? (await findPrimaryProject())
    if (repoId) WindowBridge.startup.complete({ repoId })
    else setAddProject(true)
  })
  useStartupBackground()

  const view = startupView(state)
  const isOnboarding = view.kind === 'coding-agent' || view.kind === 'git'
  // The add-project screen listens for itself, but only once it is shown.
  useEffect(
    () =>
      WindowBridge.startup.onOpenDirectory((directory) => {
        // Kept in every view, since the choice may come before a project can be opened. The notice
        // below is only for the two set-up cards, where nothing else would show that the choice
        // was taken. The effect subscribes again when `isOnboarding` changes, because the handler
        // holds the value of its own render.
        setOfferedDirectory(directory)
        if (!isOnboarding) return
        notifications.show({ title: 'Finish this step first', message: `${directory} opens next.`, autoClose: 6000 })
      }),
    [isOnboarding],
  )

  return (
    <div className="startup-frame">
      <TitleBar />
      <div className="startup-body">
        <main className="startup-pane">
          <Content view={view} offeredDirectory={offeredDirectory} AddProjectScreen={AddProjectScreen} />
        </main>
      </div>
    </div>
  )
}

interface ContentProps {
  view: StartupView
  offeredDirectory: string | undefined
  AddProjectScreen: AddProjectScreen
}

function Content({ view, offeredDirectory, AddProjectScreen }: ContentProps) {
  // The view follows from the store's level, so accepting the agreement leads on only once the
  // level is asked for again.
  const refreshCapabilityLevel = useIvraCapabilitiesStore((store) => store.refreshCapabilityLevel)
  switch (view.kind) {
    case 'launch':
      return <LaunchSequence steps={view.steps} error={view.error} />
    case 'loading':
      return <StartupCardShell />
    case 'agreement':
      return <AgreementGate onComplete={refreshCapabilityLevel} />
    case 'coding-agent':
      return <CodingAgentSetupCard />
    case 'git':
      return <GitSetupCard />
    case 'add-project':
      return (
        <Suspense fallback={<StartupCardShell />}>
          <AddProjectScreen
            initialDirectory={offeredDirectory}
            onRepoCreated={(repoId, trackerPreference) => WindowBridge.startup.complete({ repoId, trackerPreference })}
          />
        </Suspense>
      )
    case 'nothing':
      return null
  }
}

async function findPrimaryProject(): Promise<string | null> {
  try {
    return (await WindowBridge.startup.getConfig()).primaryRepoId
  } catch (error) {
    // Null makes the caller set `addProject`, but `startupView` puts a boot error before
    // everything else, so the error stays on screen. A failure without a failed stage is passed
    // on.
    const events = WindowBridge.startup.bootProgress.replay()
    // The page shows already why the start has failed.
    if (events.some(({ type }) => type === 'stage-error')) return null
    throw error
  }
}

/** Runs `action` once in the page's life, as soon as it is due. */
function useOnce(due: boolean, action: () => void) {
  const done = useRef(false)
  // Without a dependency list this runs after each render, so it notices when `due` turns true and
  // calls that render's `action`, with its current values.
  useEffect(() => {
    if (!due || done.current) return
    // Set before the call, so that a render caused by `action` cannot start it again.
    done.current = true
    action()
  })
}

/** Gives the window the boot skeleton's background, so that nothing flashes when the page replaces it. */
function useStartupBackground() {
  // A layout effect runs before the browser paints. A plain effect could let one frame through
  // with the other background.
  useLayoutEffect(() => {
    const { style } = document.documentElement
    style.setProperty('--ivra-window', 'var(--ivra-startup)')
    return () => void style.removeProperty('--ivra-window')
  }, [])
}
