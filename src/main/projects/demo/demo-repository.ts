/*
 * Holds what the demo steps share when they work with git: a checked repository name, its clone
 * URL, commands run with the account's login, and a temporary folder that is removed afterwards.
 */
import { randomBytes } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { git } from '@main/core/git/git'
import { githubWebRoot, gitLoginOf, withGitAuth } from '@main/integrations'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'

type Account = ProviderCredential | undefined

/** "owner/name". It goes into paths and command lines, so anything that GitHub would not accept is refused. */
export function fullNameOf(owner: string, name: string): string {
  const fullName = `${owner}/${name}`
  // The owner must start with a word character, so never with a dash. The lookahead refuses the
  // names `.` and `..`, yet lets `.github` through.
  if (!/^\w[\w.-]*\/(?!\.\.?$)[\w.-]+$/.test(fullName)) throw new Error(`"${fullName}" is not a valid repository name`)
  return fullName
}

export const cloneUrlOf = (account: Account, fullName: string) => `${githubWebRoot(account)}/${fullName}.git`

/** Runs git commands one after another, with the account's token. */
export function runGitCommands(account: Account, directory: string, commands: string[][]): Promise<void> {
  return withGitAuth(gitLoginOf('github', account), async (env) => {
    for (const args of commands) await git(directory, args, { env })
  })
}

export async function inTemporaryDirectory(prefix: string, work: (directory: string) => Promise<void>): Promise<void> {
  const directory = join(tmpdir(), `${prefix}-${randomBytes(4).toString('hex')}`)
  // Not recursive, so it fails if the folder already exists, and two runs cannot share one. The
  // mode admits only the current user.
  await mkdir(directory, { mode: 0o700 })
  try {
    await work(directory)
  } finally {
    // A failed clean-up is ignored, so it cannot hide the outcome or the error of `work`.
    await rm(directory, { recursive: true, force: true }).catch(() => {})
  }
}
