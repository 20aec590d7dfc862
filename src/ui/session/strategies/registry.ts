import { buildStrategy } from './build'
import { collaborateStrategy } from './collaborate'
import { humanReviewStrategy } from './human-review'
import { reviewStrategy } from './review'
import { catchingFailedSteps } from './steps'
import type { StartupStrategy } from './strategy'
import { workStrategy } from './work'

const strategies = new Map([
  ['build', buildStrategy],
  ['collaborate', collaborateStrategy],
  ['human-review', humanReviewStrategy],
  ['review', reviewStrategy],
  ['work', workStrategy],
])

/** `command` is the stem of the command's prompt file. Most commands have no strategy. */
export function getStartupStrategy(command: string): StartupStrategy | undefined {
  const strategy = strategies.get(command)
  return strategy && catchingFailedSteps(strategy)
}
