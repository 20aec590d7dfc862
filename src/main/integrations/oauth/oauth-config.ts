import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { ProviderFamily } from './oauth-providers'

/** An application that is registered with a provider. Only Jira and Bitbucket Cloud have a secret. */
export interface OAuthClient {
  clientId: string
  clientSecret?: string
}

export interface OAuthConfig {
  /** Only the providers whose settings are complete. */
  clients: Partial<Record<ProviderFamily, OAuthClient>>
  /** The file that the settings are read from. */
  envPath: string
}

type Env = Record<string, string | undefined>

interface OAuthConfigSources {
  /** The values that were built in. They win over the file's. */
  env: Env
  dataDir: string
  isPackaged: boolean
}

/** The names of each provider's client id and secret. */
export const OAUTH_SETTINGS: Record<ProviderFamily, [id: string, secret?: string]> = {
  github: ['VITE_GITHUB_CLIENT_ID'],
  gitlab: ['VITE_GITLAB_CLIENT_ID'],
  'azure-devops': ['VITE_AZURE_DEVOPS_CLIENT_ID'],
  jira: ['VITE_JIRA_CLIENT_ID', 'VITE_JIRA_CLIENT_SECRET'],
  'bitbucket-cloud': ['VITE_BITBUCKET_CLOUD_CLIENT_ID', 'VITE_BITBUCKET_CLOUD_CLIENT_SECRET'],
  linear: ['VITE_LINEAR_CLIENT_ID'],
}

/** Secrets come from the file alone: whatever is built into a package can be read out of it. */
export function loadOAuthConfig({ env, dataDir, isPackaged }: OAuthConfigSources): OAuthConfig {
  const envPath = join(isPackaged ? dataDir : join(homedir(), '.ivra', 'dev'), '.env')
  const file = readEnvFile(envPath)
  const clients: OAuthConfig['clients'] = {}
  for (const [family, [id, secret]] of Object.entries(OAUTH_SETTINGS)) {
    const clientId = env[id] || file[id]
    const clientSecret = secret && file[secret]
    if (clientId && (!secret || clientSecret)) clients[family as ProviderFamily] = { clientId, clientSecret }
  }
  return { clients, envPath }
}

function readEnvFile(path: string): Env {
  try {
    return parseDotEnv(readFileSync(path, 'utf8'))
  } catch {
    return {}
  }
}

/** Knows no escapes, inline comments or variables. */
function parseDotEnv(text: string): Env {
  const entries = text.split('\n').flatMap((line) => {
    const [, key, value = ''] = /^([^#=][^=]*)=(.*)$/.exec(line.trim()) ?? []
    return key ? [[key.trim(), value.trim().replace(/^(["'])(.*)\1$/, '$2')]] : []
  })
  return Object.fromEntries(entries)
}
