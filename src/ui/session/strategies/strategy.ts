import { withoutFileMentions } from '@shared/file-mentions'
import type { Issue } from '@shared/issues'
import type { PrDetails, PullRequestRef } from '@shared/pull-requests'
import type { StartupExecResult } from '@shared/startup'
import type { WorkBase } from '@shared/work-base'

export type StrategySeverity = 'info' | 'warn' | 'error' | 'response'

export interface StrategyOption {
  label: string
  description: string
}

export interface StrategyChoice {
  label: string
  /** The user answered in their own words, which are in `text`. */
  isOther: boolean
  text?: string
}

/** Everything a strategy can read or do. */
export interface StartupStrategyContext {
  tabId: string
  worktreePath: string
  issueId?: number
  /** The branch at which work starts. */
  base: WorkBase
  hasGuardrails: boolean
  /** The tab took the issue over from a worker in the same session. */
  forwarded?: boolean
  /** The task that the user typed for the launch. */
  initialMessage?: string
  /** Also without a typed text: a long one becomes an attachment when it is pasted. */
  hasAttachments?: boolean

  /** Adds a message from Ivra to the tab's chat. `showSender` defaults to true. */
  emitMessage(text: string, severity: StrategySeverity, showSender?: boolean): void
  emitUserMessage(text: string): void
  askChoice(question: string, options: StrategyOption[]): Promise<StrategyChoice>
  /** Opens another command tab. */
  launchCommand(command: string): void

  /** Runs a program in the worktree. */
  exec(program: string, args: string[]): Promise<StartupExecResult>
  /** Saves the commits that only this local branch has, before the branch is moved. */
  keepBranchTip(branch: string): Promise<unknown>

  findPrForIssue(issue: number): Promise<PullRequestRef | null | undefined>
  getIssue(issue: number): Promise<Issue>
  getPrDetails(pr: PullRequestRef): Promise<PrDetails>
  getPrDiff(pr: PullRequestRef): Promise<string>
}

interface StrategySuccess {
  /** Empty when the session starts with the runtime's default message. */
  initialMessage: string
  pullRequest?: { number: number; url: string; isLocal?: true }
}

interface StrategyError {
  kind: 'error'
  errors: string[]
  /** The same start may succeed later, for example once the network is back. */
  isTemporary: boolean
}

/** Null aborts the start. */
type StartupStrategyResult = StrategySuccess | StrategyError | null

/** Prepares a tab's worktree for a command, and composes the agent's first message. */
export type StartupStrategy = (context: StartupStrategyContext) => Promise<StartupStrategyResult>

export function isStrategyError(result: StartupStrategyResult): result is StrategyError {
  return result !== null && 'kind' in result
}

/** The agent's first message after a strategy has failed. `task` is what the user typed. */
export function formatStrategyError(command: string, errors: string[], task?: string): string {
  const details = errors.length > 0 ? errors.join('\n') : 'Unknown error'
  const message = `[route:startup-error] ${command}\n${withoutFileMentions(details)}`
  return task ? `${message}\n\nThe user's task, which has to wait until this is solved:\n${task}` : message
}
