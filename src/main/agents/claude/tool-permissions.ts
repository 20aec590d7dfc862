import type { CanUseTool } from '@anthropic-ai/claude-agent-sdk/core'
import type { AgentQuestion } from '@shared/agent-sessions'
import { isWarning, othersBranchOf } from '@shared/guarded-changes'
import type { Prompts } from '../prompts/prompts'
import { suggestedRules, toRuleText } from './allow-rules'
import { allowNamedFiles } from './named-files'
import { allowAnyArguments, findSharedRules } from './shared-rules'

/** Turns the SDK's permission callback into approvals and questions for the user. */
export function createCanUseTool(tabId: string, prompts: Prompts, projectDirectory: string | undefined): CanUseTool {
  return async (toolName, input, { toolUseID, suggestions, blockedPath, signal, decisionReason }) => {
    if (toolName === 'AskUserQuestion') {
      const answers = await prompts.askQuestion(tabId, questionsOf(input), signal)
      return { behavior: 'allow', updatedInput: { ...input, answers } }
    }

    const narrowed = await allowNamedFiles({ input, suggestions, blockedPath }, projectDirectory)
    const rules = allowAnyArguments(suggestedRules(toolName, input, narrowed), input)
    const warning = isWarning(decisionReason) ? decisionReason : undefined
    const branch = othersBranchOf(warning)
    const granted = branch ? [`changes to ${branch} in this session`] : rules.map(toRuleText)
    const sharedRules = await findSharedRules(projectDirectory, granted, input)
    const approval = { tabId, toolName, toolUseID, input, warning, rules: granted, sharedRules }
    const decision = await prompts.askApproval(approval, signal)
    if (decision.behavior !== 'allow') return { behavior: 'deny', message: decision.message || 'User denied' }
    return {
      behavior: 'allow',
      updatedInput: (decision.updatedInput as Record<string, unknown> | undefined) ?? input,
      // A running Claude Code does not notice the rules that are written to the worktree's settings.
      updatedPermissions:
        decision.alwaysAllow && rules.length > 0
          ? [{ type: 'addRules', rules, behavior: 'allow', destination: 'session' }]
          : undefined,
    }
  }
}

function questionsOf({ questions }: Record<string, unknown>): AgentQuestion[] {
  if (!Array.isArray(questions)) return []
  return questions.map((question) => ({
    ...question,
    options: Array.isArray(question?.options) ? question.options : [],
  }))
}
