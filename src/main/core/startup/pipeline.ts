import type { BootProgressEvent } from '@shared/boot-stages'
import { yieldToEventLoop } from '../yield-to-event-loop'

export interface StartupStep {
  /** Shown while the step runs; also names it in the log. */
  name: string
  stageKey: string
  successMessage?: string
  /** Reports a failure through its result; a throw ends the whole start. */
  execute(): Promise<StepResult>
}

export interface StepResult {
  success: boolean
  error?: string
}

type PipelineResult = { success: true } | { success: false; error: string; failedStep: string }

/** Runs the steps one after another and stops at the first that fails. */
export async function runPipeline(
  steps: StartupStep[],
  onProgress: (text: string) => void,
  log: (text: string) => void = () => {},
  onBootEvent: (event: BootProgressEvent) => void = () => {},
): Promise<PipelineResult> {
  for (const { name, stageKey, successMessage, execute } of steps) {
    // Steps that never wait for anything would add up to one long block of this thread.
    await yieldToEventLoop()
    onProgress(name)
    onBootEvent({ type: 'stage-start', stageKey })
    log(`STEP START: ${name}`)
    const start = Date.now()
    const result = await execute()
    const elapsed = Date.now() - start
    if (!result.success) {
      const error = result.error ?? 'Unknown error'
      onProgress(`Error: ${error}`)
      onBootEvent({ type: 'stage-error', stageKey, message: error })
      log(`STEP FAIL: ${name} (${elapsed}ms) — ${error}`)
      return { success: false, error, failedStep: name }
    }
    onProgress(successMessage ?? `${name} complete`)
    onBootEvent({ type: 'stage-complete', stageKey })
    log(`STEP OK: ${name} (${elapsed}ms)`)
  }
  return { success: true }
}
