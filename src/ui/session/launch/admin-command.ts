import { createLearningPlaceholder, setMessages } from '../conversation'
import { activateTab, useTabs, workingDirectoryOf } from '../tabs'
import { checkAgentBridge, createCommandTab, type LaunchOutcome } from './command-tab'
import { dismissUnlessInUse } from './end-session'
import { runLaunch } from './run-launch'
import { startSdkAgent } from './start-sdk-agent'

/** Runs a command of the project menu, such as "Permissions", in a tab that replaces an earlier one of that name. */
export async function handleAdminCommand(name: string): Promise<LaunchOutcome> {
  const refusal = await checkAgentBridge('work commands')
  if (refusal) return refusal
  const earlier = useTabs.getState().tabs.find((tab) => tab.role === 'admin' && tab.name === name)
  if (earlier) await dismissUnlessInUse(earlier.id)

  const commandPath = `commands/${name === 'Set up Dev Container' ? 'setup-devcontainer' : name.toLowerCase()}.md`
  const runId = crypto.randomUUID()
  const launchParams = { role: 'admin', commandPath, run: { id: runId, state: 'asked', command: name } } as const
  const tab = await createCommandTab({ name, command: name, commandPath, launchParams })
  if ('reason' in tab) return tab
  const tabId = tab.id
  setMessages(tabId, [createLearningPlaceholder(tabId, name)])
  const request = { tabId, worktreePath: workingDirectoryOf(tab), role: 'admin', commandPath }
  const started = runLaunch(tabId, (signal) => startSdkAgent(request, signal), runId)
  activateTab(tabId)
  await started
  return { tabId }
}
