// @vitest-environment happy-dom
import { create, toBinary } from '@bufbuild/protobuf'
import { SettingsSchema } from '@shared/schema/havrindel/v1/settings_pb'
import type { WorktreeStatus } from '@shared/worktree-status'
import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { createAgentTab, createWorkflow } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { useFileWritersStore } from '../git/file-writers-store'
import { useGitStatusStore } from '../git/git-status-store'
import { useBoardStore } from './board-store'
import { useBoardColumns } from './use-board-columns'

const CHANGED = { path: 'a.txt', status: ' M', staged: false }

it.each([
  { when: 'are committed', statuses: [{ files: [CHANGED] }, { files: [] }] },
  { when: 'were committed before the page was reloaded', statuses: [{ files: [], ahead: 1 }] },
  { when: 'are found after its agent has ended', statuses: [{ files: [CHANGED] }], isCompleted: true },
])('shows a collaboration as work in progress when its changes $when', ({ statuses, isCompleted = false }) => {
  useBoardStore.getState().setWorkflow(createWorkflow(), 'p1')
  useGitStatusStore.setState({ statuses: new Map() })
  useFileWritersStore.getState().pruneTo(new Set())
  const tab = createAgentTab('Draft', 'admin', {
    command: 'collaborate',
    session: { sdk: true },
    worktreePath: '/draft',
    isCompleted,
  })
  const { items, queueGroups } = useBoardStore.getState()
  const tabs = [tab]
  const { result } = renderHook(() => useBoardColumns(items, queueGroups, tabs, new Set()))
  expect(result.current).toMatchObject({ hasWipSessions: false, ephemeral: [{ agent: tab }] })

  for (const status of statuses) {
    act(() => useGitStatusStore.getState().upsert('/draft', { unlisted: 0, ...status } as WorktreeStatus))
  }
  expect(result.current).toMatchObject({
    hasWipSessions: true,
    ephemeral: [],
    grouped: { in_progress: [{ agent: tab }] },
  })
})

it('names the model of a column where it is another than the preferred one', () => {
  const model = (name: string) => JSON.stringify({ provider: 'anthropic', model: name })
  const settings = {
    preferredModel: model('large'),
    workerModel: model('claude-opus-4-8'),
    reviewerModel: model('large'),
  }
  const { result } = renderHook(() => useBoardColumns([], [], [], new Set()))
  act(() => mainProcess.push('onSettingsUpdated', toBinary(SettingsSchema, create(SettingsSchema, settings))))
  expect(result.current.roleModelLabels).toEqual({ in_progress: 'Opus 4.8', reviewer: null, 'human-review': null })
})
