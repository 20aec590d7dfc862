import type { findProject, ResolveWorkBase } from '@main/projects'
import { readDefaultBranch } from '@main/projects/workflow'

/** The project's default branch, unless its agents may push there without asking. */
export async function findProtectedBranch(
  { resolveWorkBase }: { resolveWorkBase: ResolveWorkBase },
  { agents_may_merge, directory_path }: NonNullable<ReturnType<typeof findProject>>,
): Promise<string | undefined> {
  if (agents_may_merge) return undefined
  // The workflow may still have the name before a renaming.
  return resolveWorkBase(directory_path).then(
    ({ branch }) => branch,
    () => readDefaultBranch(directory_path),
  )
}
