const PUBLIC_HOSTS = {
  githubWeb: 'https://github.com',
  githubApi: 'https://api.github.com',
  gitlab: 'https://gitlab.com',
  bitbucketWeb: 'https://bitbucket.org',
  bitbucketApi: 'https://api.bitbucket.org',
  azureDevOps: 'https://dev.azure.com',
  azureDevOpsProfile: 'https://app.vssps.visualstudio.com',
  azureDevOpsSsh: 'ssh://ssh.dev.azure.com',
  /** Organisations that have not moved yet are sub-domains of this one. */
  azureDevOpsLegacy: 'https://visualstudio.com',
  azureDevOpsLegacySsh: 'ssh://vs-ssh.visualstudio.com',
  atlassianApi: 'https://api.atlassian.com',
  atlassianAuthorization: 'https://auth.atlassian.com',
  /** Jira Cloud sites are sub-domains of this one. */
  jiraCloud: 'https://atlassian.net',
  linearWeb: 'https://linear.app',
  linearApi: 'https://api.linear.app',
  microsoftIdentity: 'https://login.microsoftonline.com',
  slack: 'https://slack.com',
}

export type PublicHosts = typeof PUBLIC_HOSTS

/**
 * The addresses of the public services, each without a path. Tests put servers of their own in their place, for
 * example IVRA_PUBLIC_HOSTS='{"githubApi":"http://127.0.0.1:4000"}'.
 */
export function publicHosts(): PublicHosts {
  const replaced = process.env.IVRA_PUBLIC_HOSTS
  return replaced ? { ...PUBLIC_HOSTS, ...JSON.parse(replaced) } : PUBLIC_HOSTS
}

/** A server's address without its scheme and trailing slashes. */
export function hostOf(address: string): string {
  return address.replace(/^[a-z]+:\/\//i, '').replace(/\/+$/, '')
}
