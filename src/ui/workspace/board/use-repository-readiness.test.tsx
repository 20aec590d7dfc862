// @vitest-environment happy-dom
import { CapabilityLevel, CapabilityService } from '@shared/schema/havrindel/v1/capability_pb'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { act, renderHook } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { createBoardItem, createWorkflow } from '../../../../test/builders/board'
import { useBoardStore } from './board-store'
import { useRepositoryReadiness } from './use-repository-readiness'

const project = (id: string, fields = {}) => ({
  id,
  name: id,
  directoryPath: `/code/${id}`,
  directoryExists: true,
  hasIvraDirectory: true,
  isReadyToWork: true,
  vcsUsername: 'ada',
  ...fields,
})

let level = CapabilityLevel.REPOSITORY
let projects = [project('shop')]
let providers: Record<string, { token: string; baseUrl?: string }> = {}
let remote = ''
let synced = {}
mainProcess.answerCall(CapabilityService.method.getCapabilityLevel, () => ({ level }))
mainProcess.answerCall(SettingsService.method.getSettings, () => ({ settings: {} }))
mainProcess.answerCall(RepositoryWindowService.method.listRepositories, () => ({ repositories: projects }))
mainProcess.answerCall(CredentialService.method.getCredentials, () => ({ credentials: { providers } }))
mainProcess.answerCall(ReadinessService.method.detectRemote, () => {
  if (!remote) throw new Error('No remote')
  return { found: true, provider: remote }
})
mainProcess.answerCall(IvraDirectoryService.method.syncIvraDirectory, () => synced)

async function openProject(id: string, refreshTabs?: () => void) {
  const { result, rerender } = renderHook(({ id }) => useRepositoryReadiness(id, refreshTabs), {
    initialProps: { id },
    wrapper: MemoryRouter,
  })
  await vi.waitFor(() => expect(result.current.loading).toBe(false))
  return { result, rerender }
}
