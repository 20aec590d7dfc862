import { git } from './git'

/**
 * Refuses what git would take for an option or for more than one branch: "--mirror" or ":main" would delete branches
 * of the remote.
 */
export async function assertBranchName(name: string): Promise<void> {
  const check = await git('.', ['check-ref-format', '--branch', name], { allow: [0, 1, 128, 129] })
  if (name.startsWith('+') || check.stdout !== `${name}\n`) throw new Error(`Not a branch name: "${name}"`)
}
