/*
 * Switches between the views of adding a project and hands the finished project to its window. One
 * View object says what is shown and carries the data of that view, such as an address or the
 * templates. A directory, whether chosen, offered by the menu or just cloned, goes through
 * openDirectory, which either shows the view it needs or opens the project at once. Async work
 * remembers the View it began in and checks with isShown that it is still current, so a late
 * result cannot replace what the user has moved on to.
 */
import { notifications } from '@mantine/notifications'
import { errorMessageOf } from '@shared/error-message'
import { TemplateService } from '@shared/schema/havrindel/v1/template_pb'
import { callsOf, initialLaunchPhases, LaunchSequence, launchSteps, useIvraCapabilitiesStore } from '@ui/shell'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useAccounts } from './accounts'
import styles from './add-project.module.css'
import { ChooseView } from './choose-view'
import { CloneView } from './clone-view'
import { ConfiguredView } from './configured-view'
import { useDestination } from './destination'
import { DirectoryButton } from './directory-button'
import { type View, viewOfDirectory } from './directory-view'
import { FormCard, Problem } from './form-card'
import { GitHubView } from './github-view'
import { PlainDirectoryView } from './plain-directory-view'
import { isProject, type OpenProject, openConfiguredProject } from './projects'
import { RepositoryView } from './repository-view'
import { TemplateView } from './template-view'
import { TemplatesView } from './templates-view'

interface Props {
  /** Shows the project. The tracker is given unless it is the built-in one. */
  onRepoCreated: (projectId: string, trackerPreference?: string) => void
  /** The problem that has led to this screen, if there was one. */
  errorMessage?: string
  /** A directory that the user chose before this screen was shown. */
  initialDirectory?: string
}

const templateCalls = callsOf(TemplateService)

/** Leads from a directory, an address or a template to an open project. */
export function AddProjectScreen({ onRepoCreated, errorMessage, initialDirectory }: Props) {
  const { view, show, isShown } = useView()
  const accounts = useAccounts()
  const destination = useDestination()
  // Kept here and not in the clone view, because openOffered must know whether a clone is running
  // before it changes the view.
  const runningClone = useRef<AbortController>(undefined)
  const refreshCapabilityLevel = useIvraCapabilitiesStore((store) => store.refreshCapabilityLevel)

  const openFrom =
    (from: View): OpenProject =>
    (projectId, tracker = 'local') => {
      // The user has moved on to another view meanwhile, so this window is not replaced.
      if (!isShown(from)) void openInOwnWindow(projectId, tracker)
      else if (tracker === 'local') onRepoCreated(projectId)
      else onRepoCreated(projectId, tracker)
    }

  // Each call shows an opening view of its own, so when a second directory is chosen during the
  // first check, the first result no longer matches and is dropped. No next view means that there
  // is nothing to ask, and the project opens directly.
  async function openDirectory(directory: string) {
    const opening: View = { kind: 'opening' }
    show(opening)
    try {
      const next = await viewOfDirectory(directory)
      if (!isShown(opening)) return
      if (next) show(next)
      else await openConfiguredProject(directory, openFrom(opening))
    } catch (error) {
      if (isShown(opening)) show({ kind: 'problem', message: errorMessageOf(error) })
    }
  }

  /** Opens the directory that was chosen in the menu of any window. */
  async function openOffered(directory: string) {
    // Any other view would cancel it, after minutes perhaps.
    if (!runningClone.current) return openDirectory(directory)
    // A directory that is a project already can open in a window of its own without touching the
    // clone. Any other needs a view here, so the user is told to come back later.
    if (await isProject(directory)) {
      return openConfiguredProject(directory, (projectId) => void openInOwnWindow(projectId, 'local'))
    }
    const message = `Open ${directory} again when it has finished.`
    notifications.show({ title: 'A repository is still being cloned', message, autoClose: 6000 })
  }

  // Stays on the current view until the list is there. A failed request counts as an empty list,
  // and an answer that comes after the view has changed is ignored.
  async function offerTemplates() {
    const { templates } = await templateCalls.listTemplates({}).catch(() => ({ templates: [] }))
    if (isShown(view)) show({ kind: 'templates', templates })
  }

  // Without a dependency list it subscribes again after every render, so the handler never works
  // with functions of an older render.
  useEffect(() => WindowBridge.startup.onOpenDirectory((directory) => void openOffered(directory)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page has one such directory at most.
  useLayoutEffect(() => {
    // Taken even when initialDirectory wins, or it would turn up the next time the screen is
    // shown. Runs before the browser paints, so the choices do not flash up first.
    const pending = takePendingDirectory()
    const directory = initialDirectory ?? pending
    if (directory) void openDirectory(directory)
  }, [])

  // Runs when GitHub is found connected, at the start or later on, and not again while that stays
  // the same.
  useEffect(() => {
    if (accounts.github) void refreshCapabilityLevel()
  }, [accounts.github, refreshCapabilityLevel])
  // Leaves the sign-in as soon as the account is there, also when a window focus has found it.
  // Spreading the view keeps the address that was entered.
  useEffect(() => {
    if (accounts.github && view.kind === 'github') show({ ...view, kind: 'clone' })
  })

  const start = () => show({ kind: 'choose' })
  const confirming = {
    accounts,
    onOpen: openFrom(view),
    // A failure that arrives after the user has left the view is dropped.
    onFailure: (message: string) => isShown(view) && show({ kind: 'problem', message }),
    onBack: start,
  }

  function content() {
    switch (view.kind) {
      case 'choose':
        return (
          <ChooseView
            onDirectory={openDirectory}
            onClone={() => show({ kind: 'clone', address: '' })}
            onTemplates={offerTemplates}
          />
        )
      case 'github':
        return <GitHubView onConnected={accounts.load} onBack={() => show({ ...view, kind: 'clone' })} />
      case 'clone':
        return (
          <CloneView
            address={view.address}
            destination={destination}
            running={runningClone}
            onCloned={openDirectory}
            onConnect={accounts.github ? undefined : (address) => show({ kind: 'github', address })}
            onBack={start}
          />
        )
      // The template view gets the whole of this view, list and selection included, so going back
      // from it needs no new request and keeps the selection.
      case 'templates':
        return (
          <TemplatesView
            {...view}
            destination={destination}
            onSelect={(selected) => show({ ...view, selected })}
            onContinue={(selected) => show({ ...view, kind: 'template', selected })}
            onBack={start}
          />
        )
      case 'template':
        return (
          <TemplateView
            template={view.selected}
            destination={destination.directory}
            onOpen={openFrom(view)}
            onBack={() => show({ ...view, kind: 'templates' })}
          />
        )
      case 'plain-directory':
        return <PlainDirectoryView {...view} {...confirming} />
      case 'configured':
        return <ConfiguredView {...view} {...confirming} />
      case 'repository':
        return <RepositoryView {...view} {...confirming} />
      case 'problem':
        return (
          <FormCard title="The project could not be added" problem={view.message} onBack={start}>
            <DirectoryButton size="md" fullWidth onChosen={openDirectory}>
              Choose another directory
            </DirectoryButton>
          </FormCard>
        )
    }
  }

  if (view.kind === 'opening') return <LaunchSequence steps={launchSteps(initialLaunchPhases)} />
  return (
    <div className={styles.screen}>
      {errorMessage && <Problem message={errorMessage} />}
      {content()}
    </div>
  )
}

function openInOwnWindow(projectId: string, tracker: string): Promise<void> {
  if (tracker === 'local') return WindowBridge.openRepositoryWindow(projectId)
  return WindowBridge.openRepositoryWindow(projectId, {}, tracker)
}

/** The current view, and a check for async work that its view is still the current one. */
function useView() {
  const [view, setView] = useState<View>({ kind: 'choose' })
  // State changes only with the next render, and a running function keeps the value it began with.
  // The ref is set at once in show, so async work can compare with the view of this moment.
  const latest = useRef(view)
  const show = (next: View) => {
    latest.current = next
    setView(next)
  }
  // Compares by identity, not by content, so each step must show a new object.
  return { view, show, isShown: (asked: View) => latest.current === asked }
}

/**
 * Outside the component, so that it outlasts unmounting.
 */
let pendingDirectoryTaken = false

/** The directory chosen in the menu before this page loaded. Taken once, since the screen can be shown again later. */
function takePendingDirectory(): string | undefined {
  if (pendingDirectoryTaken) return undefined
  pendingDirectoryTaken = true
  return WindowBridge.startup.pendingDirectory?.directoryPath
}
