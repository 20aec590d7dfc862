import { expect, it } from 'vitest'
import { startAgentsWith } from '../../../test/builders/agent-sessions'
import { processesWith } from '../../../test/builders/processes'
import { temporaryFolder } from '../../../test/builders/temporary-folder'

it.each(['project', 'tab'])(
  'withdraws the question of an agent in a terminal only once the agent has ended, when its %s closes',
  async (closed) => {
    const { agents, project, tabId, worktreePath } = await startAgentsWith(async () => {})
    const mark = temporaryFolder()
    const program = { directExec: true, shell: '/bin/sh', args: ['-c', `trap '' HUP; sleep 100; : ${mark}`] }
    const window = project.shell.windowManager.open('/repository/test')
    project.shell.command(window, 'terminal.spawn', { tabId, cwd: worktreePath, ...program })
    await expect.poll(() => processesWith(mark)).toHaveLength(1)

    const asked = agents.askStructuredChoice(tabId, [{ question: 'Which?', options: [] }])
    const running = asked.catch(() => processesWith(mark))
    const { end, endOfProject } = agents.tabProcesses
    await (closed === 'tab' ? end(tabId) : endOfProject(project.id))
    expect(await running).toEqual([])
  },
)
