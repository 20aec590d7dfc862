// @vitest-environment happy-dom
import { CapabilityLevel, CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { act, cleanup, renderHook } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, expect, it, vi } from 'vitest'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { useBoardStore } from '../board/board-store'
import { useRepositoryReadiness } from './use-repository-readiness'

const project = (id: string, fields = {}) => ({
  id,
  name: id,
  directoryPath: `/code/${id}`,
  directoryExists: true,
  isGitRepository: true,
  hasIvraDirectory: true,
  isReadyToWork: true,
  vcsUsername: 'ada',
  ...fields,
})

let level = CapabilityLevel.REPOSITORY
let projects = [project('shop')]
type Accounts = Record<string, { token: string; baseUrl?: string }>
let providers: Accounts = {}
let remote = ''
let configuration = {}
mainProcess.answerCall(CapabilityService.method.getCapabilityLevel, () => ({ level }))
mainProcess.answerCall(SettingsService.method.getSettings, () => ({ settings: {} }))
mainProcess.answerCall(RepositoryWindowService.method.listRepositories, () => ({ repositories: projects }))
mainProcess.answerCall(CredentialService.method.getCredentials, () => ({ credentials: { providers } }))
mainProcess.answerCall(ReadinessService.method.detectRemote, () => {
  if (!remote) throw new Error('No remote')
  return { found: true, provider: remote }
})
mainProcess.answerCall(IvraDirectoryService.method.readIvraDirectory, () => {
  if (configuration instanceof Error) throw configuration
  return configuration
})

afterEach(cleanup)

async function openProject(id: string, refreshTabs = () => {}) {
  const { result, rerender } = renderHook(({ id }) => useRepositoryReadiness(id, refreshTabs), {
    initialProps: { id },
    wrapper: MemoryRouter,
  })
  await vi.waitFor(() => expect(result.current.loading).toBe(false))
  return { result, rerender }
}

const github = { provider: 'github', owner: { name: 'acme' }, repo: 'shop', projectNumber: 1 }

interface Case {
  name: string
  tracker?: object
  accounts: Accounts
  remoteIs?: string
  ready?: boolean
  needs: string[]
}

it.each<Case>([
  { name: 'no account for its tracker', tracker: github, accounts: {}, needs: ['needsTrackerCredential'] },
  {
    name: 'an empty account of its own, and that of the application',
    tracker: github,
    accounts: { 'github:repo:shop': { token: '' }, github: { token: 't' } },
    needs: [],
  },
  { name: 'no account for its remote', remoteIs: 'github', accounts: {}, needs: ['needsScmCredential'] },
  { name: 'neither account nor remote', accounts: {}, needs: [] },
  { name: 'no account, and no work to do yet', tracker: github, ready: false, accounts: {}, needs: [] },
])('says what a project lacks that has $name', async ({ tracker, accounts, needs, remoteIs = '', ready = true }) => {
  projects = [project('shop', { isReadyToWork: ready })]
  configuration = { workflow: createWorkflow(tracker && { tracker }) }
  providers = accounts
  remote = remoteIs
  const { result } = await openProject('shop')
  const lacking = () => Object.entries(result.current.readiness).flatMap(([key, value]) => (value === true ? key : []))
  await vi.waitFor(() => expect(lacking()).toEqual(needs))
  expect(result.current.phases).toEqual({ repositoryLoaded: true, configurationSynced: true })
})

it("leads issue links to the project's own GitHub", async () => {
  projects = [project('shop')]
  configuration = { workflow: createWorkflow({ tracker: github }) }
  providers = { github: { token: 't', baseUrl: 'HTTPS://git.acme.example/' } }
  await openProject('shop')
  expect(useBoardStore.getState().getIssueUrl(5)).toBe('https://git.acme.example/acme/shop/issues/5')

  providers = { github: { token: 't', baseUrl: 'https://' } }
  act(() => mainProcess.push('onCapabilityLevelChanged'))
  await vi.waitFor(() => expect(useBoardStore.getState().getIssueUrl(5)).toBe('https://github.com/acme/shop/issues/5'))
})

it('opens a project whose folder cannot be read', async () => {
  projects = [project('shop')]
  configuration = new Error('EACCES: permission denied')
  const { result } = await openProject('shop')
  expect(result.current.readiness).toMatchObject({
    workflowValidationErrors: null,
    fileErrors: ['EACCES: permission denied'],
  })
})

it('shows nothing of the project that the window showed before', async () => {
  projects = [project('shop'), project('blog', { hasIvraDirectory: false })]
  configuration = { errors: ['No statuses'], workflow: createWorkflow() }
  const { result, rerender } = await openProject('shop')
  expect(result.current.readiness.workflowValidationErrors).toEqual(['No statuses'])
  useBoardStore.setState({ items: [createBoardItem(1)] })

  rerender({ id: 'blog' })
  expect(result.current).toMatchObject({ repo: null, loading: true })
  await vi.waitFor(() => expect(result.current).toMatchObject({ loading: false, repo: { name: 'blog' } }))
  expect(useBoardStore.getState()).toMatchObject({ items: [], workflow: null, trackerParams: null })
  expect(result.current.readiness).toMatchObject({ workflowValidationErrors: null, trackerProvider: null })

  rerender({ id: 'gone' })
  await vi.waitFor(() => expect(result.current).toMatchObject({ loading: false, notFound: true }))
})

it('follows what happens to the project outside the window', async () => {
  projects = [project('shop', { hasIvraDirectory: false, isReadyToWork: false })]
  providers = { jira: { token: 't' } }
  const refreshTabs = vi.fn()
  const { result } = await openProject('shop', refreshTabs)
  expect(refreshTabs).not.toHaveBeenCalled()

  level = CapabilityLevel.TEAM
  projects = [project('shop')]
  configuration = { workflow: createWorkflow() }
  mainProcess.answer('fileExists', () => true)
  act(() => void window.dispatchEvent(new Event('focus')))
  await vi.waitFor(() => expect(refreshTabs).toHaveBeenCalledOnce())
  expect(result.current.readiness).toMatchObject({ trackerProvider: 'local', deletedDirectoryPath: null })
  await vi.waitFor(() => expect(result.current.readiness.trackerCredentialStatus.jira).toBe(true))

  for (const errors of [['Unexpected token'], []]) {
    configuration = { errors, workflow: createWorkflow({ tracker: github }) }
    act(() => mainProcess.push('ivraDirectory.onWorkflowChange'))
    await vi.waitFor(() => expect(result.current.readiness.workflowValidationErrors ?? []).toEqual(errors))
    expect(result.current.readiness.trackerProvider).toBe('github')
  }

  mainProcess.answer('fileExists', () => false)
  act(() => void window.dispatchEvent(new Event('focus')))
  await vi.waitFor(() => expect(result.current.readiness.deletedDirectoryPath).toBe('/code/shop'))
  act(() => result.current.recheck())
  await vi.waitFor(() => expect(result.current.loading).toBe(false))
  expect(result.current.readiness.deletedDirectoryPath).toBeNull()
})

it('stores the detected user name, and asks for one only when none is found', async () => {
  const { method } = RepositoryWindowService
  projects = [project('shop', { vcsUsername: '' })]
  mainProcess.answerCall(method.updateRepository, ({ vcsUsername }) => ({
    repository: project('shop', { vcsUsername }),
  }))
  mainProcess.answerCall(method.resolveVcsUsername, () => ({ username: 'ada' }))
  const known = await openProject('shop')
  await vi.waitFor(() => expect(known.result.current.repo?.vcsUsername).toBe('ada'))

  mainProcess.answerCall(method.resolveVcsUsername, () => ({}))
  const { result } = await openProject('shop')
  await vi.waitFor(() => expect(result.current.vcsUsername.resolving).toBe(false))
  expect(result.current.readiness.needsVcsUsername).toBe(true)
  act(() => result.current.vcsUsername.setInput(' grace '))
  await act(() => result.current.vcsUsername.save())
  expect(result.current).toMatchObject({ repo: { vcsUsername: 'grace' }, readiness: { needsVcsUsername: false } })
})
