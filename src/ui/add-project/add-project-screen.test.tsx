// @vitest-environment happy-dom

import type { MessageInitShape } from '@bufbuild/protobuf'
import { ApplicationService } from '@shared/schema/havrindel/v1/application_pb'
import { CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import {
  RepositoryWindowService,
  type ValidateGitDirectoryResponseSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { TemplateService } from '@shared/schema/havrindel/v1/template_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { useIvraCapabilitiesStore } from '@ui/shell/capability/capability-store'
import { SetupCommitBanner } from '@ui/shell/startup/setup-commit'
import { beforeEach, expect, it, vi } from 'vitest'
import { mainProcess } from '../../../test/builders/page-main-process'
import { renderPage } from '../../../test/builders/render-page'
import { AddProjectScreen } from './add-project-screen'

/**
 * Being an init shape, it lets a test leave fields out: {} stands for a directory that does not
 * exist, and { directoryExists: true } for a plain one without git.
 */
type Facts = MessageInitShape<typeof ValidateGitDirectoryResponseSchema>

/**
 * The root of a main worktree with a commit. It has no detectedProvider, so it counts as not yet
 * set up for Ivra; tests spread it and change the facts they are about.
 */
const repository: Facts = {
  directoryExists: true,
  isGitRepository: true,
  isRepositoryRoot: true,
  isMainWorktree: true,
  hasInitialCommit: true,
}
const projects = RepositoryWindowService.method

/**
 * Keyed by the absolute path that the screen asks about. It is read at each call, so a directory
 * added in the middle of a test is there for the next check.
 */
let directories: Record<string, Facts>
/**
 * What listRepositories answers. Tests may assign a new array at any time, because the answer
 * reads the variable only when it is called.
 */
let existing: { id: string; name: string; directoryPath: string }[]
/** The calls that changed the disk, the database or the screen, in their order. */
let done: unknown[]
/**
 * Has a name so that the template test can put it back after making one attempt fail.
 */
const initialize = ({ directoryPath }: { directoryPath: string }) => {
  done.push(['initialize', directoryPath])
  return { success: true }
}
/**
 * Keeps exactly the arguments that were passed, so ['open', 'new'] also shows that no tracker was
 * given, while another tracker adds a third item.
 */
const onRepoCreated = (...project: unknown[]) => void done.push(['open', ...project])

// Sets these answers anew before each test, since several tests replace some of them halfway
// through.
beforeEach(async () => {
  directories = {}
  existing = []
  done = []
  mainProcess.sent.length = 0
  mainProcess.answer('fs.exists', () => false)
  mainProcess.answerCall(ApplicationService.method.getAbout, () => ({ homeDirectory: '/home/ada' }))
  // The token makes GitHub count as connected, which in turn makes the screen refresh the
  // capability level. showScreen waits for that refresh.
  mainProcess.answerCall(CredentialService.method.getCredentials, () => ({
    credentials: { providers: { github: { token: 'ghp_1' } } },
  }))
  mainProcess.answerCall(projects.validateGitDirectory, ({ directoryPath }) => directories[directoryPath] ?? {})
  mainProcess.answerCall(projects.listRepositories, () => ({ repositories: existing }))
  mainProcess.answerCall(projects.resolveVcsUsername, () => ({ username: 'ada' }))
  mainProcess.answerCall(projects.initializeGitRepository, initialize)
  mainProcess.answerCall(projects.createRepository, ({ directoryPath, name }) => {
    done.push(['create', directoryPath, name])
    return { repository: { id: 'new' } }
  })
  mainProcess.answerCall(IvraDirectoryService.method.syncIvraDirectory, (request) => {
    done.push(['sync', request.mergeRecommendedPermissions])
    return {}
  })
  mainProcess.answerCall(IvraDirectoryService.method.commitSetupChanges, () => {
    done.push(['commit'])
    return { success: true }
  })
  // Leaves a mark for two moments: the end of loading in showScreen, and the last step of setting
  // up a new project.
  mainProcess.answerCall(CapabilityService.method.getCapabilityLevel, () => {
    done.push(['refresh'])
    return {}
  })
  // The store lives outside React, so unmounting a page would not clear what an earlier test left
  // in it.
  useIvraCapabilitiesStore.setState({ repoPath: '' })
})

/**
 * Waits for the button to appear, so a click can directly follow a step that changes the view.
 */
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
/**
 * The async act lets promises that are already resolved, and the renders they cause, settle before
 * the test goes on.
 */
const click = async (name: string) => act(async () => fireEvent.click(await button(name)))
const type = (label: string, value: string) =>
  act(async () => fireEvent.change(screen.getByLabelText(label), { target: { value } }))

/**
 * Returns once the accounts are loaded and the refresh that follows them is recorded, then empties
 * the log so that a test compares only its own calls. It needs a connected GitHub account; without
 * one the refresh never comes.
 */
async function showScreen() {
  renderPage(<AddProjectScreen onRepoCreated={onRepoCreated} />)
  await waitFor(() => expect(done).toContainEqual(['refresh']))
  done.length = 0
}
/**
 * Sets the answer of the directory dialog before the click that opens it. Works only while the
 * first view, with its "New project" button, is shown.
 */
async function choose(directory: string) {
  mainProcess.answer('selectDirectory', () => directory)
  await click('New project')
}

// Has to stay the first test here: the screen takes the pending directory on its first mount and
// remembers that in a module variable, so a screen mounted earlier would have used up the only
// chance.
it('opens the directory that was chosen before the page was there, once', async () => {
  Object.assign(WindowBridge.startup, { pendingDirectory: { directoryPath: '/gone' } })
  const { unmount } = renderPage(<AddProjectScreen onRepoCreated={() => {}} />)
  // Looked up without waiting, because the directory must already be opening when the first render
  // returns, with no glimpse of the choices.
  screen.getByText('Validating Git repository')
  await screen.findByText('Directory does not exist.')

  unmount()
  await showScreen()
})

// Each row has the facts about /code/shop and a text that must then appear. Rows with a regular
// expression check only the part of a longer text that their facts decide.
it.each<[string, Facts, string | RegExp]>([
  ['a missing directory', {}, 'Directory does not exist.'],
  ['a folder of a repository', { ...repository, isRepositoryRoot: false }, /Select the top-level directory/],
  ['a linked worktree', { ...repository, isMainWorktree: false }, /This is a git worktree/],
  ['a repository', repository, "I'll add Ivra config and commit it to this repository."],
  [
    'a feature branch',
    { ...repository, featureBranch: 'cart' },
    /commit it to this repository, on the branch "cart"\./,
  ],
  ['a repository with an origin', { ...repository, hasOrigin: true }, /The commit is also pushed to origin, unless/],
  ['a repository without commits', { ...repository, hasInitialCommit: false }, /All files in this folder go into/],
  [
    'an empty clone',
    { ...repository, hasInitialCommit: false, hasOrigin: true },
    /commit it to this repository. Nothing is pushed to origin/,
  ],
  ['a plain directory', { directoryExists: true }, /^Pre-approve common commands .* These can start any program/],
])('tells what %s needs', async (_, facts, text) => {
  directories['/code/shop'] = facts
  await showScreen()
  await choose('/code/shop')
  await screen.findByText(text)
  // Every one of these views must offer a way back, and nothing may have been written by then, so
  // the log is still empty.
  await click('← Back')
  await button('New project')
  expect(done).toEqual([])
})

it.each([
  { outcome: { error: 'A hook wants a ticket', command: 'git commit --no-verify' }, title: /could not be committed/ },
  {
    outcome: { success: true, hasOrigin: true, pushProblem: 'Other commits', command: 'git push' },
    title: /committed, but not pushed/,
  },
])('tells what is left to do after $outcome', async ({ outcome, title }) => {
  directories['/code/shop'] = repository
  mainProcess.answerCall(IvraDirectoryService.method.commitSetupChanges, () => outcome)
  // The banner is rendered apart from the screen, so the outcome has to reach it through state
  // outside both, not through props.
  renderPage(<SetupCommitBanner />)
  await showScreen()
  await choose('/code/shop')
  await click('Add Project')
  await screen.findByText(title)
  // Each row has either an error or a pushProblem, and that reason must be shown next to the
  // command that the user can run.
  screen.getByText(new RegExp(outcome.error ?? outcome.pushProblem))
  screen.getByText(outcome.command)
  // The project opens although its setup commit or push failed; the banner is the only sign of the
  // trouble.
  expect(done).toContainEqual(['open', 'new'])

  // The second attempt succeeds completely. The button is named after the step that is left, and
  // the banner must go away once nothing is.
  mainProcess.answerCall(IvraDirectoryService.method.commitSetupChanges, () => ({ success: true, pushed: true }))
  await click(outcome.pushProblem ? 'Push Again' : 'Try Again')
  await waitFor(() => expect(screen.queryByText(title)).toBeNull())
})

it('names a bare repository as what it is', async () => {
  directories['/code/shop.git'] = { ...repository, isRepositoryRoot: false, isMainWorktree: false }
  // A folder inside a repository is not a repository root either, so a HEAD file directly in the
  // chosen directory is what gives the bare repository away.
  mainProcess.answer('fs.exists', (path) => path === '/code/shop.git/HEAD')
  await showScreen()
  await choose('/code/shop.git')
  await screen.findByText(/git's own data/)
})

it.each([true, false])('asks about permissions for a new clone that is set up for Ivra: %s', async (isAllowed) => {
  // detectedProvider marks the repository as set up for Ivra, which leads to the question about
  // permissions instead of "Add Project".
  directories['/code/shop'] = { ...repository, detectedProvider: 'jira' }
  mainProcess.answer('permissions.areRecommendedAllowed', () => false)
  mainProcess.answer('permissions.allowRecommended', (directory) => done.push(['allow', directory]))
  await showScreen()
  await choose('/code/shop')
  // The checkbox starts out checked, so only the run that refuses has to click it.
  if (!isAllowed) fireEvent.click(await screen.findByRole('checkbox'))
  expect(done).toEqual([])
  await click('Open Project')
  // No sync and no commit follow, as the repository brings its setup along. The name is undefined
  // because the user was not asked for one.
  const opened = [
    ['create', '/code/shop', undefined],
    ['open', 'new'],
  ]
  // The permissions must be written before the project is created and opened, and not at all when
  // the box was cleared.
  expect(done).toEqual(isAllowed ? [['allow', '/code/shop'], ...opened] : opened)
})

it('opens a repository that is set up for Ivra at once when its user has allowed the permissions before', async () => {
  directories['/code/shop'] = { ...repository, detectedProvider: 'jira' }
  // With nothing left to ask, no view comes between the choice of the directory and the open
  // project.
  mainProcess.answer('permissions.areRecommendedAllowed', () => true)
  await showScreen()
  await choose('/code/shop')
  expect(done).toEqual([
    ['create', '/code/shop', undefined],
    ['open', 'new'],
  ])

  done.length = 0
  // Now the directory belongs to a project, so the same choice, made in the menu this time, opens
  // p1 and creates nothing.
  existing = [{ id: 'p1', name: 'Shop', directoryPath: '/code/shop' }]
  await act(async () => mainProcess.push('startup.onOpenDirectory', '/code/shop'))
  expect(done).toEqual([['open', 'p1']])
})

it('makes a project in a new directory, opens it and then sets it up', async () => {
  directories['/code'] = { directoryExists: true }
  directories['/code/taken'] = { directoryExists: true }
  await showScreen()
  await choose('/code')
  expect((await button('Open')).disabled).toBe(true)
  // The directory name is the project name in lower case, so "Taken" meets the existing
  // /code/taken.
  await type('Project name', 'Taken')
  await screen.findByText('That directory already exists. Choose a different name.')
  expect((await button('Open')).disabled).toBe(true)

  // With no letter that its directory can be named by, everything in /code would become the project.
  await type('Project name', 'Магазин')
  expect((await button('Open')).disabled).toBe(true)

  // The directory's own files would go into the first commit.
  expect(screen.queryByText(/All files in this folder/)).toBeNull()
  // By default the project gets a subdirectory of its own. With "No" it takes over /code with its
  // files, and the text has to change along.
  screen.getByText(/The project starts empty/)
  fireEvent.click(within(screen.getByRole('radiogroup', { name: 'Subdirectory' })).getByLabelText('No'))
  screen.getByText(/All files in this folder/)
  expect(screen.queryByText(/The project starts empty/)).toBeNull()
  fireEvent.click(within(screen.getByRole('radiogroup', { name: 'Subdirectory' })).getByLabelText('Yes'))

  await type('Project name', 'My Shop!')
  fireEvent.click(screen.getByLabelText('Tracker', { selector: 'input' }))
  fireEvent.click(await screen.findByText('GitHub Projects'))
  // Made by somebody else since the name was typed.
  directories['/code/my-shop'] = { directoryExists: true }
  // The directory was free while the name was typed, so this passes only if the check is repeated
  // on submission.
  await click('Open')
  expect(done).toEqual([])

  // Becomes my-2nd-shop: lower case, hyphens for spaces and no punctuation. The project itself
  // keeps the name as typed.
  await type('Project name', 'My 2nd Shop!')
  await click('Open')
  // Setting up goes on after the project has opened, so the whole list can be compared only when
  // its last entry is there.
  await waitFor(() => expect(done.at(-1)).toEqual(['refresh']))
  // Git comes first, then the project, and the window opens before the slower sync and commit. The
  // tracker is passed to the window, not to the create call.
  expect(done).toEqual([
    ['initialize', '/code/my-2nd-shop'],
    ['create', '/code/my-2nd-shop', 'My 2nd Shop!'],
    ['open', 'new', 'github'],
    ['sync', true],
    ['commit'],
    ['refresh'],
  ])
})

it('opens the project that a repository has already instead of adding another', async () => {
  directories['/code/shop'] = repository
  // The facts still say that the repository is not set up, so the form appears and the project is
  // found only when it is submitted.
  existing = [{ id: 'p1', name: 'My Shop', directoryPath: '/code/shop' }]
  await showScreen()
  await choose('/code/shop')
  await click('Add Project')
  await screen.findByText("There's already a project using this directory: My Shop")
  expect(done).toEqual([['open', 'p1']])
})

it('leaves the window to the directory that was chosen last', async () => {
  directories['/second'] = repository
  // Receives the resolver of the first check, so that the test can let the slower answer arrive
  // after the second directory is shown.
  let answerFirst = (_: Facts) => {}
  await showScreen()
  mainProcess.answerCall(projects.validateGitDirectory, ({ directoryPath }) =>
    directoryPath === '/first' ? new Promise((resolve) => (answerFirst = resolve)) : repository,
  )
  await choose('/first')
  await act(async () => mainProcess.push('startup.onOpenDirectory', '/second'))
  // An empty answer means a missing directory. If it still counted, its problem would now replace
  // the view of /second.
  await act(async () => answerFirst({}))
  screen.getByText('/second')

  // The same race with the list of templates, which arrives after the user has moved on to a
  // directory.
  let answerTemplates = () => {}
  mainProcess.answerCall(
    TemplateService.method.listTemplates,
    () => new Promise((resolve) => (answerTemplates = () => resolve({}))),
  )
  await click('← Back')
  await click('Start from a template')
  await act(async () => mainProcess.push('startup.onOpenDirectory', '/second'))
  await act(async () => answerTemplates())
  screen.getByText('/second')
})

it('clones with progress, and goes on when another directory is chosen, until it is cancelled', async () => {
  // One resolver for each clone in the order they were started: the first is cancelled, the second
  // fails and the third succeeds.
  const answers: ((result: { success: boolean; error?: string }) => void)[] = []
  mainProcess.answer('git.clone', () => new Promise((resolve) => answers.push(resolve)))
  const sent = () => mainProcess.sent.filter(([name]) => String(name).startsWith('git.'))
  // The target is the default destination in the home directory plus the last part of the address
  // without ".git". It is checked like any chosen directory after the clone.
  directories['/home/ada/dev/shop'] = repository
  await showScreen()
  await click('Clone repo')
  await type('Address', 'https://github.com/ada/shop.git')

  await click('Clone')
  act(() => mainProcess.push('git.onCloneProgress', { line: 'Receiving objects:  50% (1/2)', done: false }))
  // The text query collapses white space, hence one space here where git's line has two.
  screen.getByText('Receiving objects: 50% (1/2)')
  // Receiving objects covers 0 to 80 percent of the whole, so 50 percent of it makes 40.
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe('40')
  await click('Cancel')
  // A cancelled clone ends with an error as well, but the user asked for it, so no alert may
  // appear.
  await act(async () => answers[0]?.({ success: false, error: 'The clone was cancelled' }))
  expect(screen.queryByRole('alert')).toBeNull()

  await click('Clone')
  await act(async () => answers[1]?.({ success: false, error: 'fatal: could not read Username for …' }))
  expect(screen.getByRole('alert').textContent).toMatch(/^The server has no such repository.*could not read Username/)

  await click('Clone')
  existing = [{ id: 'p1', name: 'Blog', directoryPath: '/code/blog' }]
  // Blog is a project and gets a window of its own; /code/new is not one and has to wait. Neither
  // may replace the clone view, since leaving that view cancels the clone.
  for (const directory of ['/code/blog', '/code/new']) {
    await act(async () => mainProcess.push('startup.onOpenDirectory', directory))
  }
  expect(mainProcess.sent).toContainEqual(['openRepositoryWindow', 'p1'])
  await act(async () => answers[2]?.({ success: true }))
  await button('Add Project')

  // Three clones and a single cancel, the one that the user clicked: the offered directories did
  // not stop the third clone.
  const clone = ['git.clone', 'https://github.com/ada/shop.git', '/home/ada/dev/shop']
  expect(sent()).toEqual([clone, ['git.cancelClone'], clone, clone])
})

it('never unpacks a template over a directory that exists', async () => {
  const templates = [
    { id: 'api', name: 'Node API', source: { source: { case: 'github', value: { repo: 'Starter' } } } },
  ]
  mainProcess.answerCall(TemplateService.method.listTemplates, () => ({ templates }) as never)
  mainProcess.answerCall(TemplateService.method.scaffoldTemplate, ({ destinationPath }) => {
    done.push(['unpack', destinationPath])
    return { directoryPath: destinationPath }
  })
  await showScreen()
  await click('Start from a template')
  fireEvent.click(await screen.findByText('Node API'))
  await click('Continue')
  // Appears after the destination was accepted, so it must be noticed when the template is about
  // to be unpacked.
  directories['/home/ada/dev/starter'] = { directoryExists: true }
  await click('Set Up Project')
  await screen.findByText('That directory already exists. Choose a different location.')
  expect(done).toEqual([])

  await click('← Back')
  // The tilde stands for the home directory and the last slash is dropped, which gives
  // /home/ada/new/starter.
  await type('Destination', '~/new/')
  await click('Continue')
  // Fails after the template is unpacked, which leaves a directory that the next attempt finds in
  // its way.
  mainProcess.answerCall(projects.initializeGitRepository, () => ({ error: 'Who are you?' }))
  await click('Set Up Project')
  await screen.findByText('Who are you?')
  // The next attempt goes on with what has been unpacked.
  directories['/home/ada/new/starter'] = { directoryExists: true }
  mainProcess.answerCall(projects.initializeGitRepository, initialize)
  await click('Set Up Project')
  await waitFor(() => expect(done.at(-1)).toEqual(['refresh']))
  // One unpack for two attempts: the second starts at the step that failed. The slice leaves out
  // the setup calls that come after opening.
  expect(done.slice(0, 4)).toEqual([
    ['unpack', '/home/ada/new/starter'],
    ['initialize', '/home/ada/new/starter'],
    ['create', '/home/ada/new/starter', undefined],
    ['open', 'new'],
  ])
})

it('asks for the address first, and goes back to it once GitHub has accepted a token', async () => {
  // Written by setCredential and read by getCredentials, so a stored token shows up the next time
  // the accounts are loaded.
  const providers: Record<string, { token: string }> = {}
  const test = vi.fn().mockReturnValueOnce({ success: false, message: '401' }).mockReturnValue({ success: true })
  mainProcess.answerCall(CredentialService.method.getCredentials, () => ({ credentials: { providers } }))
  mainProcess.answerCall(CredentialService.method.setCredential, ({ provider, credential }) => {
    providers[provider] = { token: credential?.token ?? '' }
    return {}
  })
  mainProcess.answerCall(CredentialService.method.testConnection, test)
  // showScreen is no use here: without an account there is no refresh to wait for.
  renderPage(<AddProjectScreen onRepoCreated={onRepoCreated} />)
  await click('Clone repo')
  await type('Address', 'https://github.com/ada/secret')
  await click('Connect to GitHub for private repositories')

  await click('Use a Personal Access Token instead')
  await type('Personal access token', 'ghp_wrong')
  await click('Test')
  await screen.findByText('Connection failed. Check your credentials and try again.')
  // A token is stored only after its test succeeds, so the refused one must leave no trace.
  expect(providers).toEqual({})

  await type('Personal access token', 'ghp_right')
  await click('Test')
  // The address has travelled through the GitHub view and back, so the user need not enter it
  // again.
  expect(await screen.findByLabelText('Address')).toHaveProperty('value', 'https://github.com/ada/secret')
  expect(screen.queryByText('Connect to GitHub for private repositories')).toBeNull()
  expect(providers).toEqual({ github: { token: 'ghp_right' } })
})
