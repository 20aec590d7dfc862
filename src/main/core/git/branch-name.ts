import { git } from './git'

/** Most names. git need not be asked about them, which would take a process for each. */
const PLAIN_NAME = /^(?!HEAD$)[a-z\d][\w-]*(\/[a-z\d][\w-]*)*$/i

/**
 * Refuses what git would take for an option or for more than one branch: "--mirror" or ":main" would delete branches
 * of the remote.
 */
export async function assertBranchName(name: string): Promise<void> {
  if (PLAIN_NAME.test(name)) return
  const check = await git('.', ['check-ref-format', '--branch', name], { allow: [0, 1, 128, 129] })
  if (name.startsWith('+') || check.stdout !== `${name}\n`) throw new Error(`Not a branch name: "${name}"`)
}
