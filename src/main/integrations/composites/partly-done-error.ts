import { errorMessageOf } from '@shared/error-message'
import type { CreatedItem } from '@shared/issues'

/**
 * A call failed after it had changed something. It must not be retried as a whole: that would create a second issue or
 * pull request.
 */
export class PartlyDoneError extends Error {
  override readonly name = 'PartlyDoneError'
}

/** The issue exists, although a later step of creating it failed. */
export class IncompleteIssueError extends PartlyDoneError {
  readonly issue: CreatedItem

  constructor(issue: CreatedItem, cause: unknown) {
    super(describeFailure(`Issue ${issue.number} was created`, cause), { cause })
    this.issue = issue
  }
}

/** Runs the steps that follow the creation of an issue. */
export async function afterCreating<T>(issue: CreatedItem, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (cause) {
    throw new IncompleteIssueError(issue, cause)
  }
}

/** Runs the steps that follow a change which cannot be undone; `done` describes that change. */
export async function afterwards<T>(done: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (cause) {
    throw new PartlyDoneError(describeFailure(done, cause), { cause })
  }
}

function describeFailure(done: string, cause: unknown): string {
  return `${done}, but what should have followed failed: ${errorMessageOf(cause)}`
}
