// @vitest-environment happy-dom
import { create } from '@bufbuild/protobuf'
import { RepositoryWindowService, RepositoryWindowSubtabSchema } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it } from 'vitest'
import { createAgentTab } from '../../../../test/builders/board'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { handleSaveSubtabRename, handleStartSubtabRename, setRenameValue } from './rename'
import { findSubtab, useTabs } from './tabs-store'

it.each([
  { hasExited: false, name: 'Terminal 1' },
  { hasExited: true, name: 'Server' },
])('names a terminal without a stored record "$name" when hasExited is $hasExited', async ({ hasExited, name }) => {
  mainProcess.answerCall(RepositoryWindowService.method.renameSubtab, () => {
    throw new Error('Sub-tab not found')
  })
  const subtab = { ...create(RepositoryWindowSubtabSchema, { id: 's1', name: 'Terminal 1' }), hasExited }
  useTabs.setState({ tabs: [createAgentTab('Ada', 'worker', { subtabs: [subtab] })] })

  handleStartSubtabRename(subtab)
  setRenameValue('Server')
  await handleSaveSubtabRename()
  expect(findSubtab('s1')?.subtab.name).toBe(name)
})
