// @vitest-environment happy-dom
import { create, toBinary } from '@bufbuild/protobuf'
import { RepositorySchema, RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { SettingsSchema, SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../test/builders/page-main-process'
import { useSettingsStore as store } from './settings-store'

const settings = store.getState()

it('follows changes made in other windows, and stores the answer to its own updates', async () => {
  mainProcess.push('onSettingsUpdated', toBinary(SettingsSchema, create(SettingsSchema, { colorScheme: 'dark' })))
  expect(store.getState().global).toMatchObject({ colorScheme: 'dark', tasksViewMode: 'board' })

  const given: unknown[] = []
  mainProcess.answerCall(SettingsService.method.updateSettings, ({ $typeName, ...request }) => {
    given.push([request.showDone, request.gitFetchIntervalSeconds, request.colorScheme])
    return { settings: { gitFetchIntervalSeconds: 30 } }
  })
  await settings.updateGlobalSettings({ showDone: false, gitFetchIntervalSeconds: 5 })
  expect(given).toEqual([[false, 5, undefined]])
  expect(store.getState().global?.gitFetchIntervalSeconds).toBe(30)

  mainProcess.answerCall(SettingsService.method.updateSettings, () => Promise.reject(new Error('Disk full')))
  await expect(settings.updateGlobalSettings({ showDone: true })).rejects.toThrow(/^Disk full$/)
  expect(store.getState().global?.gitFetchIntervalSeconds).toBe(30)
})

it("sends the project's name and user with every change, and nothing before it is loaded", async () => {
  const requests: unknown[] = []
  mainProcess.answerCall(RepositoryWindowService.method.updateRepository, ({ $typeName, ...request }) => {
    requests.push(request)
    return { repository: { ...project, ...request } }
  })
  const project = { id: 'p1', name: 'Site', vcsUsername: 'ada', sidebarWidth: 240 }
  await settings.setSidebarWidth(300)
  await settings.markHasIssues()
  expect(requests).toEqual([])

  settings.loadRepoSettings(create(RepositorySchema, project))
  await settings.markHasIssues()
  await settings.markHasIssues()
  expect(requests).toEqual([{ id: 'p1', name: 'Site', vcsUsername: 'ada', hasEverCreatedIssue: true }])
  expect(store.getState().repo).toMatchObject({ hasEverCreatedIssue: true, sidebarWidth: 240 })
})
