const FAMILIES = ['github', 'jira', 'gitlab', 'azure-devops', 'bitbucket-cloud', 'linear'] as const
export type ProviderFamily = (typeof FAMILIES)[number]

/** The provider that a credential key belongs to: "github", or "github:repo:<project id>" for one project's own. */
export function familyOf(credentialKey: string): ProviderFamily | undefined {
  const name = credentialKey.split(':', 1)[0]
  return FAMILIES.find((family) => family === name)
}
