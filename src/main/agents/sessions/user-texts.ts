import type { PresentRuns } from '@main/core/events/tab-events'
import type { SessionQuestion } from '@shared/agent-sessions'

const PASTE_START = '\x1b[200~'
/** A label such as "Approve and merge", which the review's instructions ask for, but not "Don't merge yet". */
const MERGE_LABEL = /^(approve and )?merge\b/i

export type UserTexts = ReturnType<typeof createUserTexts>

/**
 * Remembers in which runs the user has typed something to the agent. Buttons do not count, since the agent or Ivra has
 * worded them, except for the choice to merge.
 */
export function createUserTexts(presentRuns: PresentRuns) {
  /** The latest such run of each tab; undefined for an agent that the user has started by hand. */
  const runs = new Map<string, string | undefined>()
  const note = (tabId: string, runId = presentRuns.get(tabId)) => void runs.set(tabId, runId)

  return {
    note,
    /** Input of a terminal. Digits and control keys answer the agent's dialogs, and the terminal itself sends reports. */
    noteInput(tabId: string, data: string): void {
      if (/^\P{Cc}*\p{L}/u.test(data.replace(PASTE_START, ''))) note(tabId)
    },
    /** An answer that contains one of the offered labels was chosen, not typed. */
    noteAnswers(question: SessionQuestion, answers: Record<string, unknown>): void {
      if (!('questions' in question)) return
      const labels = question.questions.flatMap(({ options }) => options.map(({ label }) => label))
      const isOfUser = (answer: unknown) =>
        typeof answer === 'string' &&
        answer !== '' &&
        (MERGE_LABEL.test(answer) || !labels.some((label) => answer.includes(label)))
      if (Object.values(answers).some(isOfUser)) note(question.tabId)
    },
    isIn: (tabId: string) => runs.has(tabId) && runs.get(tabId) === presentRuns.get(tabId),
  }
}
