import { type AgentTab, useSettingsStore } from '@ui/project'
import { continueSdkSession, getConversation } from '../conversation'
import { isPersistentTab, useTabs } from '../tabs'
import { resumeOnActivation } from './resume-on-activation'
import { resumeWorker } from './resume-on-start'
import { hasSessionToResume } from './resume-session'

/** Resumes the agents that had failed to start without the project's sandbox, or had lost it, as soon as that runs. */
export function followSandbox(): () => void {
  return WindowBridge.sandbox.onStatusChanged(({ sandboxName, status }) => {
    const { tabs, resumePhaseComplete } = useTabs.getState()
    const isOwn = sandboxName === useSettingsStore.getState().repo?.sandboxName
    if (status !== 'running' || !isOwn || !resumePhaseComplete) return
    for (const { id, session } of tabs) {
      if (session && getConversation(id).sessionState.awaitsSandbox) continueSdkSession(id)
    }
    for (const tab of tabs.filter(hasFailedToResume)) {
      void (isPersistentTab(tab) ? resumeWorker(tab) : resumeOnActivation(tab))
    }
  })
}

const hasFailedToResume = (tab: AgentTab) =>
  hasSessionToResume(tab) && getConversation(tab.id).messages.at(-1)?.isFailure === true
