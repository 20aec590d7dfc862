import { create } from '@bufbuild/protobuf'
import { registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import type { StartupProgress } from '@main/core/startup/startup-progress'
import {
  CreateRepositoryResponseSchema,
  RepositoryWindowService,
  ResolveVcsUsernameResponseSchema,
  ValidateGitDirectoryResponseSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { decode, encode } from '@shared/window-bridge/wire'
import { expect, it } from 'vitest'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { registerProjectWindowRequests } from './project-window-requests'

const ready = { isGitRepository: true, isRepositoryRoot: true, isMainWorktree: true, hasInitialCommit: true }

it.each([
  { about: 'a repository', found: ready, username: 'ann', isAdded: true },
  { about: 'a linked worktree', found: { ...ready, isMainWorktree: false }, username: 'ann' },
  { about: 'a clone that is set up already', found: { ...ready, detectedProvider: 'local' }, username: 'ann' },
  { about: 'a repository of nobody known', found: ready, username: '' },
  { about: 'a directory that has gone', found: undefined, username: 'ann' },
])('$about is added at once or left to the start-up window', async (directory) => {
  const { found, username, isAdded = false } = directory
  const { shell, endpoint, windowManager, connectPage, fromPage } = createTestShell({
    chooseDirectory: async () => '/code/shop',
  })
  const registry = new ServiceRegistry()
  registerService(registry, RepositoryWindowService, {
    async validateGitDirectory() {
      if (!found) throw new Error('No such directory')
      return create(ValidateGitDirectoryResponseSchema, found)
    },
    resolveVcsUsername: async () => create(ResolveVcsUsernameResponseSchema, { username }),
    createRepository: async () => create(CreateRepositoryResponseSchema, { repository: { id: 'shop' } }),
  })
  const progress: StartupProgress = {
    initialized: true,
    firstProjectOpened: true,
    showProjectPicker: false,
    pendingDirectories: new Map(),
  }
  registerProjectWindowRequests({
    ...{ shell, endpoint, registry, windowManager, progress },
    projectWindows: { open: (id) => windowManager.open(`/repository/${id}`) },
    showStartupWindow: () => void windowManager.open('/startup'),
  })

  const asking = windowManager.open('/repository/other')
  const answer = new Promise((resolve) => connectPage(asking, (frame) => resolve(decode(frame))))
  fromPage(asking, encode({ kind: 'request', id: 1, member: 'browseAndAddProject', args: [] }))

  expect(await answer).toEqual({ kind: 'answer', id: 1, value: isAdded })
  expect(windowManager.isOpen('/repository/shop')).toBe(isAdded)
  expect([...progress.pendingDirectories.values()]).toEqual(isAdded ? [] : ['/code/shop'])
})
