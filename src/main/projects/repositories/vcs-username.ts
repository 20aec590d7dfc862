import type { ServiceRegistry } from '@main/core/calls/service-registry'
import { git } from '@main/core/git/git'
import { readStoredAccounts } from '@main/integrations'

/** The user's name at the first of the connected services that told one; otherwise empty. */
export async function readAccountUsername(registry: ServiceRegistry): Promise<string> {
  try {
    return Object.values(await readStoredAccounts(registry)).find(({ username }) => username)?.username ?? ''
  } catch {
    return ''
  }
}

export async function readGitUserName(directory: string): Promise<string> {
  return git(directory, ['config', 'user.name']).then(
    ({ stdout }) => stdout.trim(),
    () => '',
  )
}
