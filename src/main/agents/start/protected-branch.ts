import type { findProject } from '@main/projects'
import { readDefaultBranch } from '@main/projects/workflow'

/** The project's default branch, unless its agents may push there without asking. */
export const findProtectedBranch = (project: NonNullable<ReturnType<typeof findProject>>): string | undefined =>
  project.agents_may_merge ? undefined : readDefaultBranch(project.directory_path)
