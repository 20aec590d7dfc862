import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerWorkflowRequests } from './workflow-requests'

it("answers what pages ask about a project's commands and statuses", async () => {
  const [project, resourcesPath, connection] = [temporaryFolder(), temporaryFolder(), await openTestDatabase()]
  writeFiles(project, { '.ivra/commands/custom/work.md': 'Work.' })
  const answers = new Map<string, (window: undefined, ...args: unknown[]) => unknown>()
  const endpoint = { handle: (member: string, answer: never) => answers.set(member, answer) }
  registerWorkflowRequests(endpoint as unknown as WindowEndpoint, {
    resourcesPath,
    connection,
    resolveWorkBase: async () => ({ branch: 'main', ref: 'main', isRemote: false }),
    openTemplateHost: async () => undefined,
  })
  const ask = (member: string, ...args: unknown[]) => answers.get(member)?.(undefined, ...args)

  expect(ask('ivraDirectory.getAssembledCommandSegments', 'work', project)).toEqual({
    commandName: 'work',
    segments: [{ type: 'chrome', content: 'Work.' }],
  })
  expect(ask('ivraDirectory.getAssembledCommandSegments', 'none', project)).toEqual({
    commandName: 'none',
    segments: [],
  })
  expect(ask('workflows.getRoleStatuses', '', 'worker')).toEqual([])
  expect(await ask('ivraDirectory.saveTemplateChanges', project, [], 'p')).toMatchObject({ success: false })
})
