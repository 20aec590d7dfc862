import type { PresentRuns } from '@main/core/events/tab-events'
import type { SessionQuestion } from '@shared/agent-sessions'

const PASTE_START = '\x1b[200~'
/**
 * The words of a label that means nothing but the merge, such as "Approve and merge", which the review's instructions ask
 * for. "Merge main into the branch" and "Merge later" mean something else.
 */
const MERGE_LABEL =
  /^(yes )?((approve|squash|rebase) (and )?)*merge( (it|this|the|pull request|pr|mr|\d+|(in)?to (main|master)|now|recommended))*$/
const wordsOf = (label: string) => (label.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' ')

export type UserActs = ReturnType<typeof createUserActs>

/** Remembers what the user has said to the present agent of each tab, allowed it, refused it and stopped. */
export function createUserActs(presentRuns: PresentRuns) {
  /** By tab, the latest run in which it happened; undefined for an agent that the user has started by hand. */
  type Runs = Map<string, string | undefined>
  const written: Runs = new Map()
  const refused: Runs = new Map()
  const isPresent = (runs: Runs, tabId: string) => runs.has(tabId) && runs.get(tabId) === presentRuns.get(tabId)
  const allowedBranches = new Set<string>()
  const branchInRun = (tabId: string, branch: string) => `${tabId} ${presentRuns.get(tabId)} ${branch}`
  const stoppedTurns = new Map<string, number>()
  const countStoppedTurns = (tabId: string) => stoppedTurns.get(tabId) ?? 0
  const noteText = (tabId: string, runId = presentRuns.get(tabId)) => void written.set(tabId, runId)

  return {
    noteText,
    /** Input of a terminal. Digits and control keys answer the agent's dialogs, and the terminal itself sends reports. */
    noteInput(tabId: string, data: string): void {
      if (/^\P{Cc}*\p{L}/u.test(data.replace(PASTE_START, ''))) noteText(tabId)
    },
    /**
     * Chosen answers do not count as the user's words, since the agent has worded them, except for the choice to merge. Typed
     * ones contain none of the offered labels.
     */
    noteAnswers(question: SessionQuestion, answers: Record<string, unknown>): void {
      if (!('questions' in question)) return
      const labels = question.questions.flatMap(({ options }) => options.map(({ label }) => label))
      const isOfUser = (answer: unknown) =>
        typeof answer === 'string' &&
        answer !== '' &&
        (MERGE_LABEL.test(wordsOf(answer)) || !labels.some((label) => answer.includes(label)))
      if (Object.values(answers).some(isOfUser)) noteText(question.tabId)
    },
    /** Whether the user has said something to the tab's present agent in their own words. */
    hasWritten: (tabId: string) => isPresent(written, tabId),

    noteRefusal(tabId: string, toolName: string): void {
      // OpenCode's tools have names in lower case.
      if (toolName.toLowerCase() === 'bash') refused.set(tabId, presentRuns.get(tabId))
    },
    /** Whether the user has refused the tab's present agent a shell command. */
    hasRefusedCommand: (tabId: string) => isPresent(refused, tabId),
    forgetRefusedCommand: (tabId: string) => void refused.delete(tabId),

    /** Lets the tab's present agent change a branch of others from now on. */
    allowBranch: (tabId: string, branch: string) => void allowedBranches.add(branchInRun(tabId, branch)),
    mayChangeBranch: (tabId: string, branch: string) => allowedBranches.has(branchInRun(tabId, branch)),

    noteStoppedTurn: (tabId: string) => void stoppedTurns.set(tabId, countStoppedTurns(tabId) + 1),
    /** How often the user has stopped a turn in the tab's chat. The calls of that turn may still be under way. */
    countStoppedTurns,
  }
}
