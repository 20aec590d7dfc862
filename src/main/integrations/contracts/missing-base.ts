import { hasStatus } from '../http/api-error'

/**
 * Rejects with a new error when a pull request was refused because `base` does not exist, for example since it was renamed.
 * Some hosts say only "422 base invalid". `headOf` fails with status 404, or gives nothing, when there is no such branch.
 */
export async function explainRefusedPr(
  error: unknown,
  base: string,
  headOf: (branch: string) => Promise<string | undefined>,
): Promise<never> {
  if (!hasStatus(error, 400, 404, 409, 422)) throw error
  const isMissing = await headOf(base).then(
    (head) => !head,
    // After two answers with 404, the whole repository is missing.
    (failure) => hasStatus(failure, 404) && error.status !== 404,
  )
  if (!isMissing) throw error
  const advice = 'the user has to enter its new name as git.defaultBranch in .ivra/workflows.json'
  throw new Error(`There is no branch "${base}" to merge into. If the default branch was renamed, ${advice}.`, {
    cause: error,
  })
}
