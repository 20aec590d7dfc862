import { randomUUID } from 'node:crypto'
import type { AgentQuestion, SessionQuestion, ToolApproval, ToolDecision } from '@shared/agent-sessions'
import type { SessionEvents } from '../sessions/session-events'

type Answers = Record<string, unknown>

interface OpenApproval {
  approval: ToolApproval
  settle(decision: ToolDecision): void
}

interface OpenQuestion {
  question: SessionQuestion
  /** Asked by one of Ivra's own tools, not by the agent program. */
  isFromBridge: boolean
  answer(answers: Answers): void
  withdraw(reason: string): void
}

export const MCP_QUESTION_TIMEOUT_MS = 600_000
/** How long an agent program must wait for one of Ivra's tools, which may be asking the user. */
export const MCP_TOOL_TIMEOUT_MS = MCP_QUESTION_TIMEOUT_MS + 60_000

const ABORTED: ToolDecision = { behavior: 'deny', message: 'Session aborted' }

export type Prompts = ReturnType<typeof createPrompts>

/**
 * Every approval and question that waits for the user; each is settled exactly once. A tab shows one question at a time,
 * and the others wait behind it.
 */
export function createPrompts(
  { broadcastSdkEvent }: Pick<SessionEvents, 'broadcastSdkEvent'>,
  bridgeTimeoutMs: number,
) {
  const approvals = new Set<OpenApproval>()
  const questions = new Set<OpenQuestion>()
  const approvalsOf = (tabId: string) => [...approvals].filter(({ approval }) => approval.tabId === tabId)
  const questionsOf = (tabId: string) => [...questions].filter(({ question }) => question.tabId === tabId)
  const shownQuestion = (tabId: string, id: string) =>
    questionsOf(tabId).find(({ question }, index) => index === 0 && question.id === id)
  const bridgeQuestionOf = (tabId: string) => questionsOf(tabId).find(({ isFromBridge }) => isFromBridge)

  /** `signal` fires when the agent no longer wants the decision. */
  function askApproval(asked: ToolApproval, signal: AbortSignal): Promise<ToolDecision> {
    if (signal.aborted) return Promise.resolve(ABORTED)
    const approval = { ...asked, askedAt: new Date().toISOString() }
    return new Promise((resolve) => {
      const open: OpenApproval = {
        approval,
        settle(decision) {
          approvals.delete(open)
          resolve(decision)
        },
      }
      approvals.add(open)
      const forget = () => {
        if (!approvals.has(open)) return
        open.settle(ABORTED)
        const { tabId, toolUseID } = approval
        broadcastSdkEvent('sdk.onApprovalClear', { tabId, toolUseID })
      }
      signal.addEventListener('abort', forget, { once: true })
      broadcastSdkEvent('sdk.onToolApproval', approval)
    })
  }

  /** A question of the agent program. When it is withdrawn, the answers are empty. */
  function askQuestion(tabId: string, asked: AgentQuestion[], signal: AbortSignal): Promise<Answers> {
    if (signal.aborted) return Promise.resolve({})
    return new Promise((resolve) => {
      const question = { tabId, id: randomUUID(), questions: asked }
      const open: OpenQuestion = { question, isFromBridge: false, answer: resolve, withdraw: () => resolve({}) }
      signal.addEventListener('abort', () => withdraw(open, 'Turn stopped'), { once: true })
      enqueue(open)
    })
  }

  function askForBridge(question: SessionQuestion, refusal: string, timeoutReason: string) {
    if (bridgeQuestionOf(question.tabId)) return Promise.reject(new Error(refusal))
    let timer: NodeJS.Timeout | undefined
    return new Promise<{ answers: Answers }>((resolve, reject) => {
      const open: OpenQuestion = {
        question,
        isFromBridge: true,
        answer: (answers) => resolve({ answers }),
        withdraw: (reason) => reject(new Error(reason)),
      }
      timer = setTimeout(withdraw, bridgeTimeoutMs, open, timeoutReason, true)
      enqueue(open)
    }).finally(() => clearTimeout(timer))
  }

  function enqueue(open: OpenQuestion): void {
    open.question.askedAt = new Date().toISOString()
    questions.add(open)
    if (questionsOf(open.question.tabId).length === 1) broadcastSdkEvent('sdk.onQuestion', open.question)
  }

  function showNext(tabId: string): void {
    const [next] = questionsOf(tabId)
    if (next) broadcastSdkEvent('sdk.onQuestion', next.question)
  }

  function withdraw(open: OpenQuestion | undefined, reason: string, isExpired = false): void {
    if (!open || !questions.has(open)) return
    const { tabId } = open.question
    const wasShown = questionsOf(tabId)[0] === open
    questions.delete(open)
    open.withdraw(reason)
    if (!wasShown) return
    broadcastSdkEvent('sdk.onQuestionClear', { tabId, isExpired })
    showNext(tabId)
  }

  return {
    askApproval,
    askQuestion,
    askStructuredChoice: (tabId: string, asked: AgentQuestion[]) =>
      askForBridge(
        { tabId, id: randomUUID(), questions: asked },
        'A structured choice is already pending for this tab',
        'Structured choice timed out',
      ),
    askPermission: (tabId: string, toolName: string, input: unknown, rules?: string[], sharedRules?: string[]) =>
      askForBridge(
        { tabId, id: randomUUID(), toolName: 'havrindel_permission', request: { toolName, input, rules, sharedRules } },
        'A permission request is already pending for this tab',
        'Permission request timed out',
      ),

    /** Undefined when nothing waits for this decision any more. */
    approve(tabId: string, toolUseId: string, decision: ToolDecision): ToolApproval | undefined {
      const open = approvalsOf(tabId).find(({ approval }) => approval.toolUseID === toolUseId)
      open?.settle(decision)
      return open?.approval
    },
    /** Does nothing when the tab no longer shows this question. */
    answer(tabId: string, questionId: string, answers: Answers): void {
      const shown = shownQuestion(tabId, questionId)
      if (!shown) return
      questions.delete(shown)
      shown.answer(answers)
      showNext(tabId)
    },
    /** The window has dismissed the question, whoever asked it. */
    reject: (tabId: string, questionId: string, reason: string) => withdraw(shownQuestion(tabId, questionId), reason),
    rejectPendingMcpQuestion: (tabId: string, reason: string) => withdraw(bridgeQuestionOf(tabId), reason),
    withdrawAll(tabId: string, reason: string): void {
      for (const open of approvalsOf(tabId)) open.settle(ABORTED)
      // Last first, so that none of the waiting ones is shown in between.
      for (const open of questionsOf(tabId).reverse()) withdraw(open, reason)
    },

    isOpen: (tabId: string) => approvalsOf(tabId).length > 0 || questionsOf(tabId).length > 0,
    openApprovalsOf: (tabId: string) => approvalsOf(tabId).map(({ approval }) => approval),
    shownQuestionOf: (tabId: string): SessionQuestion | undefined => questionsOf(tabId)[0]?.question,
  }
}
