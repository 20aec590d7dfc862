import { useSettingsStore } from '@ui/project'
import { continueSdkSession, getConversation } from '../conversation'
import { useTabs } from '../tabs'
import { hasFailedToResume, retryResume } from './retry-resume'

/** Resumes the agents that had failed to start without the project's sandbox, or had lost it, as soon as that runs. */
export function followSandbox(): () => void {
  return WindowBridge.sandbox.onStatusChanged(({ sandboxName, status }) => {
    const { tabs, resumePhaseComplete } = useTabs.getState()
    const isOwn = sandboxName === useSettingsStore.getState().repo?.sandboxName
    if (status !== 'running' || !isOwn || !resumePhaseComplete) return
    for (const { id, session } of tabs) {
      if (session && getConversation(id).sessionState.awaitsSandbox) continueSdkSession(id)
    }
    for (const tab of tabs.filter(hasFailedToResume)) void retryResume(tab)
  })
}
