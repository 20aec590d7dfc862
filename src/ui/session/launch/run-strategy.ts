import { errorMessageOf } from '@shared/error-message'
import type { AgentTab } from '@ui/project'
import { appendMessage, createIvraMessage, START_FAILURE } from '../conversation'
import { formatStrategyError, getStartupStrategy, isStrategyError } from '../strategies'
import { log, patchTab } from '../tabs'
import { postponeTask } from './failed-start'
import { StartPostponed } from './start-postponed'
import { createStrategyContext, type StrategyRun } from './strategy-context'

export interface StartupPlan {
  initialMessage?: string
  pullRequest?: { number: number; url: string; isLocal?: true }
}

/**
 * Runs the start-up strategy of a command, if it has one. A failure becomes the agent's first message; null means that
 * no session is to start. Throws when the run's signal has fired, or when a worker or reviewer is to start later.
 */
export async function runStrategy(command: string, run: StrategyRun): Promise<StartupPlan | null> {
  const strategy = getStartupStrategy(command)
  if (!strategy) return {}
  const { tabId, issueId, path, signal, isSilent } = run
  const topic = `strategy/${command}` as const
  const subject = `for ${command} on tab ${tabId}`
  const setState = (strategyState: AgentTab['strategyState']) => patchTab(tabId, isSilent ? {} : { strategyState })

  setState('running')
  log('debug', topic, `strategy starting ${subject} (issue=${issueId ?? 'none'}, path=${path})`)
  try {
    const result = await strategy(await createStrategyContext(run))
    signal.throwIfAborted()
    setState(result || path === 'forward' ? 'complete' : 'failed')
    if (!isStrategyError(result)) {
      if (!result && path === 'cold') postponeTask(tabId)
      log('debug', topic, `strategy ${result ? 'complete' : 'returned null (abort)'} ${subject} (path=${path})`)
      return result
    }
    log('error', topic, `strategy operational failure ${subject} (path=${path}): ${result.errors.join('; ')}`)
    if (result.isTemporary && path === 'persistent') throw new StartPostponed(result.errors[0])
    return planFailure(command, run, result.errors)
  } catch (error) {
    if (signal.aborted || error instanceof StartPostponed) setState(undefined)
    signal.throwIfAborted()
    if (error instanceof StartPostponed) throw error
    const message = errorMessageOf(error)
    log('error', topic, `strategy threw ${subject} (path=${path}): ${message}`, { stack: (error as Error).stack })
    if (!isSilent) appendMessage(tabId, createIvraMessage(`Strategy failed: ${message}`, 'error'))
    setState(path === 'forward' ? 'failed' : 'complete')
    return planFailure(command, run, [message])
  }
}

/** The agent will explain the errors and stop. Nobody watches a worker's or reviewer's chat, so its card says it too. */
function planFailure(command: string, { tabId, path, initialMessage }: StrategyRun, errors: string[]): StartupPlan {
  if (path !== 'cold') WindowBridge.updateTabStatus(tabId, `${START_FAILURE} ${errors[0]?.split('\n')[0]}`)
  return { initialMessage: formatStrategyError(command, errors, initialMessage) }
}
