import { titleOfToolRequest } from '@shared/tool-names'
import { usePermissionPromptStore } from './permission-prompt-store'
import { useStructuredChoiceStore } from './structured-choice-store'

/** The attention mark for the tab's unanswered approval or question, if it has one. */
export function markOfOpenPrompt(tabId: string): 'permission_prompt' | 'structured_choice' | undefined {
  if (usePermissionPromptStore.getState().prompts.has(tabId)) return 'permission_prompt'
  const choice = useStructuredChoiceStore.getState().choices.get(tabId)
  return choice && choice.answeredLabel === undefined ? 'structured_choice' : undefined
}

/** The status line for that approval or question. */
export function statusOfOpenPrompt(tabId: string): string {
  const [approval] = usePermissionPromptStore.getState().prompts.get(tabId) ?? []
  return approval ? `Awaiting approval for ${titleOfToolRequest(approval.toolName)}` : 'Agent has a question'
}
