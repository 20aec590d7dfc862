import { errorMessageOf } from '@shared/error-message'

/**
 * Says what a failed call has done already, so that nobody repeats all of it: a second try would make a second issue or
 * pull request.
 */
export class PartlyDoneError extends Error {
  override readonly name = 'PartlyDoneError'
}

/** Does what follows on something that cannot be undone. */
export async function afterwards<T>(done: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (cause) {
    const reason = errorMessageOf(cause)
    throw new PartlyDoneError(`${done}, but what should have followed failed: ${reason}`, { cause })
  }
}
