import { errorMessageOf } from '@shared/error-message'
import type { PullRequestRef } from '@shared/pull-requests'
import type { StartupStrategy, StartupStrategyContext, StrategySeverity } from './strategy'

/** Ends a strategy from any depth. Its message is written for the agent. */
class StepFailure extends Error {
  readonly isTemporary: boolean

  constructor(message: string, isTemporary: boolean) {
    super(message)
    this.isTemporary = isTemporary
  }
}

/** Turns the failure of a step into the strategy's error result. Other exceptions pass. */
export function catchingFailedSteps(strategy: StartupStrategy): StartupStrategy {
  return (context) =>
    strategy(context).catch((error) => {
      if (error instanceof StepFailure) {
        return { kind: 'error', errors: [error.message], isTemporary: error.isTemporary }
      }
      throw error
    })
}

/** Adds a line to the chat below the previous one, without repeating the sender. */
export function report(context: StartupStrategyContext, text: string): void {
  context.emitMessage(text, 'info', false)
}

interface FailureOptions {
  /** The text for the agent, if it differs from the user's. */
  forAgent?: string
  severity?: StrategySeverity
  showSender?: boolean
  /** The same start may succeed later, for example once the network is back. */
  isTemporary?: boolean
}

/** Tells the user and ends the strategy. */
export function fail(context: StartupStrategyContext, text: string, options: FailureOptions = {}): never {
  const { forAgent = text, severity = 'error', showSender = false, isTemporary = false } = options
  context.emitMessage(text, severity, showSender)
  throw new StepFailure(forAgent, isTemporary)
}

/** Waits for an answer of the tracker or source control, and fails with "<failure>: <reason>". */
export function lookUp<T>(context: StartupStrategyContext, answer: Promise<T>, failure: string): Promise<T> {
  return answer.catch((error) => fail(context, `${failure}: ${errorMessageOf(error)}`, { isTemporary: true }))
}

export function fetchIssue(context: StartupStrategyContext, issueId: number) {
  return lookUp(context, context.getIssue(issueId), `Failed to fetch issue ${issueId}`)
}

export async function findPrToReview(
  context: StartupStrategyContext,
  issueId: number,
): Promise<PullRequestRef | undefined> {
  context.emitMessage(`Looking up open PR for issue ${issueId}…`, 'info')
  const pr = await lookUp(context, context.findPrForIssue(issueId), `Failed to look up PR for issue ${issueId}`)
  if (pr) report(context, `Found PR #${pr.prNumber} on \`${pr.headRefName}\`.`)
  return pr ?? undefined
}

/** For git steps on a pull request's branches. Those of a local one are here, whatever the project's base is by now. */
export function contextFor(pr: PullRequestRef, context: StartupStrategyContext): StartupStrategyContext {
  const { branch } = context.base
  return pr.isLocal ? { ...context, base: { branch, ref: branch, isRemote: false } } : context
}

/**
 * A first message: the route marker and the issue's number, then the facts as JSON. Strangers can write an issue's text,
 * and Claude Code would put any file that it mentions with an "@" into the message.
 */
export function routeMessage(route: string, issueId: number, facts: object): string {
  const json = JSON.stringify(facts).replaceAll('@', String.raw`\u0040`)
  return `[route:${route}] ${issueId}\n${json}`
}
