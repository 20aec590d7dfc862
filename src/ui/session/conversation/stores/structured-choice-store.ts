import type { AgentQuestion as SentQuestion } from '@shared/agent-sessions'
import { createStore, withEntry, withoutEntry } from '@ui/shell'

export interface AgentQuestion extends SentQuestion {
  /** Label of the free-text choice. */
  otherLabel?: string
  /** Returns what is wrong with the free text, if anything. */
  otherValidate?(text: string): string | null | undefined
}

/** The chosen label or the typed text, by question text. */
export type QuestionAnswers = Record<string, string>

export interface QuestionRequest {
  tabId: string
  /** Missing when the window itself asks. */
  id?: string
  /** ISO time. */
  askedAt?: string
  questions: AgentQuestion[]
  /** Open the form with the free-text choice selected. */
  preSelectOther?: boolean
  /** Set when the window itself asks. It gets the answers instead of the agent, and none when it is withdrawn. */
  resolve?(answers: QuestionAnswers): void
}

/** A tab's latest request, with its first question as the activity sidebar shows it. */
export interface StructuredChoice extends Pick<AgentQuestion, 'question' | 'options' | 'otherLabel'> {
  tabId: string
  tabName: string
  /** ISO time. */
  receivedAt: string
  answeredLabel?: string
  /** One option is not a full answer: several questions, one without options, or one with several choices. */
  needsForm: boolean
  /** Present while someone waits for the answers. */
  request?: QuestionRequest
}

/** The `answeredLabel` of a choice whose answer was not just one of its options. */
export const OTHER_LABEL = '__other__'

interface StructuredChoiceState {
  choices: ReadonlyMap<string, StructuredChoice>
  /** Replaces the tab's earlier choice. */
  setChoice(tabName: string, request: QuestionRequest): void
  clearChoice(tabId: string): void
  /** Sends the answers to whoever asked, once. */
  submitAnswers(tabId: string, answers: QuestionAnswers): void
  /** Answers with one option, unless the choice was already answered. */
  answerChoice(tabId: string, question: string, label: string): void
  /** Selects the free-text choice in the chat's form. The question stays open until its answer is sent. */
  selectOther(tabId: string): void
}

export const useStructuredChoiceStore = createStore<StructuredChoiceState>((set, get) => {
  const put = (choice: StructuredChoice) => set({ choices: withEntry(get().choices, choice.tabId, choice) })

  return {
    choices: new Map(),

    setChoice(tabName, request) {
      const { tabId, questions, askedAt: receivedAt = new Date().toISOString() } = request
      if (!questions[0]) return
      const { question, options, otherLabel, multiSelect } = questions[0]
      const needsForm = questions.length > 1 || options.length === 0 || Boolean(multiSelect)
      get().choices.get(tabId)?.request?.resolve?.({})
      put({ tabId, tabName, question, options, otherLabel, needsForm, receivedAt, request })
    },

    clearChoice(tabId) {
      const choice = get().choices.get(tabId)
      if (!choice) return
      set({ choices: withoutEntry(get().choices, tabId) })
      choice.request?.resolve?.({})
    },

    submitAnswers(tabId, answers) {
      const choice = get().choices.get(tabId)
      if (!choice?.request) return
      const { request, ...answered } = choice
      const chosen = choice.needsForm
        ? undefined
        : choice.options.find(({ label }) => label === answers[choice.question])
      put({ ...answered, answeredLabel: chosen?.label ?? OTHER_LABEL })
      request.resolve?.(answers)
      if (request.id) WindowBridge.sdk.answer(tabId, request.id, answers)
    },

    answerChoice(tabId, question, label) {
      if (get().choices.get(tabId)?.answeredLabel === undefined) get().submitAnswers(tabId, { [question]: label })
    },

    selectOther(tabId) {
      const choice = get().choices.get(tabId)
      if (choice?.request) put({ ...choice, request: { ...choice.request, preSelectOther: true } })
    },
  }
})

export function usePendingQuestion(tabId: string): QuestionRequest | undefined {
  return useStructuredChoiceStore(({ choices }) => choices.get(tabId)?.request)
}
