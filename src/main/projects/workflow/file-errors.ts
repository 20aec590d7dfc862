import { listProjectFolder, resolveProjectPath, UnsafeProjectPathError } from '@main/core/files/project-file'
import type { TryStep } from './agent-files'

/** Lets the steps on a project's files go on after one has failed. */
export function collectFileErrors() {
  const fileErrors = new Set<string>()
  const tryStepCatching =
    (kind: new (...args: never[]) => Error): TryStep =>
    (step) => {
      try {
        return step()
      } catch (error) {
        if (!(error instanceof kind)) throw error
        fileErrors.add(error.message)
      }
    }
  return {
    fileErrors,
    unlessUnsafe: tryStepCatching(UnsafeProjectPathError),
    unlessFailing: tryStepCatching(Error),
  }
}

/** Prompts skip such files silently, so this is where the user learns of them. */
export function reportUnsafePromptFiles(directory: string, tryStep: TryStep): void {
  for (const folder of ['.ivra/commands/custom', '.ivra/custom/templates', '.ivra/guardrails']) {
    for (const name of tryStep(() => listProjectFolder(directory, folder)) ?? []) {
      if (/\.(md|ya?ml)$/.test(name)) tryStep(() => resolveProjectPath(directory, `${folder}/${name}`))
    }
  }
}
