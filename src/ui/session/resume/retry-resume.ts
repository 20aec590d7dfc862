import type { AgentTab } from '@ui/project'
import { getConversation } from '../conversation'
import { isPersistentTab } from '../tabs'
import { resumeOnActivation } from './resume-on-activation'
import { resumeWorker } from './resume-on-start'
import { hasSessionToResume } from './resume-session'

/** The agent could not be started again, so its chat holds only the reason. */
export const hasFailedToResume = (tab: AgentTab) =>
  hasSessionToResume(tab) && getConversation(tab.id).messages.at(-1)?.isFailure === true

export const retryResume = (tab: AgentTab) => (isPersistentTab(tab) ? resumeWorker(tab) : resumeOnActivation(tab))
