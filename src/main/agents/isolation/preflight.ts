import { logger } from '@main/core/logging/logger'
import type { CheckOutcome } from '@shared/sandboxes'

interface PreflightCheckResult extends CheckOutcome {
  check: string
}

export interface PreflightResult {
  passed: boolean
  results: PreflightCheckResult[]
}

export interface PreflightCheck {
  id: string
  /** Never rejects. */
  run(): Promise<CheckOutcome>
  /** The following checks still run when this one fails. */
  isIndependent?: boolean
}

/** A check that passes when `probe` resolves. The message of a failure may depend on its reason. */
export function commandCheck(
  id: string,
  probe: () => Promise<unknown>,
  messages: { passed: string; failed: string | ((error: unknown) => string) },
): PreflightCheck {
  const run = () =>
    probe().then(
      () => ({ passed: true, message: messages.passed }),
      (error) => {
        const { failed } = messages
        return { passed: false, message: typeof failed === 'string' ? failed : failed(error) }
      },
    )
  return { id, run }
}

export async function runChecks(logCategory: string, checks: PreflightCheck[]): Promise<PreflightResult> {
  const results: PreflightCheckResult[] = []
  for (const { id, run, isIndependent } of checks) {
    logger.debug(logCategory, 'preflight', `Checking ${id}`)
    const outcome = await run()
    results.push({ check: id, ...outcome })
    if (!outcome.passed && !isIndependent) break
  }
  return { passed: results.every(({ passed }) => passed), results }
}

/** Throws the messages of the failed checks as one error. */
export function assertPassed(place: 'Sandbox' | 'Container', { passed, results }: PreflightResult): void {
  if (passed) return
  const failed = results.filter((result) => !result.passed)
  const details = failed.map(({ check, message }) => `${check}: ${message}`).join('; ')
  logger.error(place === 'Sandbox' ? 'sandbox' : 'devcontainer', 'resolve', `Preflight FAILED: ${details}`)
  throw new Error(`${place} preflight failed: ${failed.map(({ message }) => message).join('; ')}`)
}
