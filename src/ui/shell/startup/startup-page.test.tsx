// @vitest-environment happy-dom
import { CapabilityLevel, CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { act, screen } from '@testing-library/react'
import { AddProjectScreen } from '@ui/add-project/add-project-screen'
import { beforeEach, expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { useIvraCapabilitiesStore } from '../capability/capability-store'
import { StartupPage } from './startup-page'

/**
 * The handler below reads this variable at each call, so a test changes the answer by assigning to
 * it.
 */
let capabilities = {}
mainProcess.answerCall(CapabilityService.method.getCapabilityLevel, () => capabilities)

const initial = useIvraCapabilitiesStore.getState()
// The store outlives a single test, so its first state is put back before each one.
beforeEach(() => {
  useIvraCapabilitiesStore.setState(initial)
  mainProcess.answer('startup.getConfig', () => ({ primaryRepoId: null }))
  // Emptied in place, because `sent` reads this same array.
  mainProcess.sent.length = 0
})

/**
 * A record starts with the member's name, followed by what was passed, as in `['startup.complete',
 * { repoId: 'p1' }]`.
 */
const sent = (member: string) => mainProcess.sent.filter(([name]) => name === member)
const changeLevel = (answer: object) =>
  act(async () => {
    // The answer changes before the push, so that a page that asks again on the event gets the new
    // level.
    capabilities = answer
    mainProcess.push('onCapabilityLevelChanged')
  })

it('enables the menu once, when the agreement is accepted', async () => {
  capabilities = { level: CapabilityLevel.NONE }
  await act(async () => renderPage(<StartupPage AddProjectScreen={AddProjectScreen} />))
  expect(sent('startup.menuReady')).toHaveLength(0)

  // Both levels lie above NONE, so the second change would send the message again if the page did
  // not remember the first.
  await changeLevel({ level: CapabilityLevel.LEGAL_AGREEMENT })
  await changeLevel({ level: CapabilityLevel.CODE_AGENT })
  expect(sent('startup.menuReady')).toHaveLength(1)
})

it('offers to add a project when there is none to open', async () => {
  capabilities = { level: CapabilityLevel.REPOSITORY }
  renderPage(<StartupPage AddProjectScreen={AddProjectScreen} />)
  await screen.findByRole('button', { name: 'New project' }, { timeout: 10_000 })
  expect(sent('startup.complete')).toHaveLength(0)
})

it('names only the Git setting that is missing', async () => {
  capabilities = { level: CapabilityLevel.CODE_AGENT, gitInstalled: true, gitHasUserName: true }
  await act(async () => renderPage(<StartupPage AddProjectScreen={AddProjectScreen} />))
  // Git is installed and has a user name here, so the email command is the only one expected.
  expect(screen.getByText(/Run this in your terminal/)).toBeTruthy()
  expect(screen.getAllByText(/git config --global/).map((row) => row.textContent)).toEqual([
    'git config --global user.email "you@example.com"',
  ])
})

/**
 * Shows just the directory it is given, which proves that the menu's choice arrives as
 * `initialDirectory`.
 */
const Screen = ({ initialDirectory = '' }) => <p>Opening {initialDirectory}</p>

it('opens a directory that was chosen in the menu during onboarding, instead of the last project', async () => {
  capabilities = { level: CapabilityLevel.CODE_AGENT }
  // With a last project on record the page could complete the start. That it does not shows that
  // the chosen directory goes first.
  mainProcess.answer('startup.getConfig', () => ({ primaryRepoId: 'p1' }))
  await act(async () => renderPage(<StartupPage AddProjectScreen={Screen} />))
  // Pushed while the Git card is up, so the page has to keep the directory until the level allows
  // a project.
  act(() => mainProcess.push('startup.onOpenDirectory', '/code/shop'))

  await changeLevel({ level: CapabilityLevel.REPOSITORY })
  await screen.findByText('Opening /code/shop')
  expect(sent('startup.complete')).toHaveLength(0)
})

// Last, because the page's bridge keeps the snapshot.
it('opens the project of the start once, without asking for it again', async () => {
  capabilities = { level: CapabilityLevel.REPOSITORY }
  // The snapshot names the project itself, which is why no `startup.getConfig` is expected below.
  mainProcess.answer('startup.getBootSnapshot', () => ({
    capabilityLevel: CapabilityLevel.REPOSITORY,
    primaryRepoId: 'p1',
  }))
  await act(async () => renderPage(<StartupPage AddProjectScreen={AddProjectScreen} />))
  // At TEAM the condition for opening a project still holds, so this render would complete the
  // start a second time without the guard.
  await changeLevel({ level: CapabilityLevel.TEAM })

  expect(sent('startup.complete')).toEqual([['startup.complete', { repoId: 'p1' }]])
  expect(sent('startup.getConfig')).toHaveLength(0)
})
