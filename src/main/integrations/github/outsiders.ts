import { logger } from '@main/core/logging/logger'
import type { AuthoredText } from '@shared/issues'
import { type GitHubApiClient, graphqlFailure } from './github-api-client'

/** An issue, a pull request or a comment. */
export interface Authored {
  /** Null for a deleted account. */
  user: { login: string; type?: string } | null
  author_association?: string
}

/** Some members have these too, because not every token may see who belongs to the organisation. */
const ASSOCIATIONS_OF_OUTSIDERS = ['CONTRIBUTOR', 'FIRST_TIMER', 'FIRST_TIME_CONTRIBUTOR', 'NONE']

/**
 * Gives a function that marks the texts of outsiders. It sends one request, and only when an author could be one. Bots
 * do not count, since a GitHub App can comment only where a member has installed it.
 */
export async function findOutsiders(
  api: GitHubApiClient,
  texts: Authored[],
): Promise<(text: Authored) => AuthoredText> {
  const isDoubtful = ({ user, author_association = '' }: Authored) =>
    (user?.type ?? 'User') === 'User' && ASSOCIATIONS_OF_OUTSIDERS.includes(author_association)
  const doubtful = texts.filter(isDoubtful)
  const associations = new Map(doubtful.map(({ user, author_association }) => [user?.login ?? '', author_association]))
  associations.delete('')
  const insiders = doubtful.length > 0 ? await findInsiders(api, associations) : undefined
  return (text) =>
    insiders && isDoubtful(text) && !insiders.has(text.user?.login ?? '') ? { isFromOutsider: true } : {}
}

interface Answer {
  viewer: { login?: string }
  repository: { isPrivate: boolean } & Partial<Record<`u${number}`, { nodes: { login: string }[] } | null>>
}

/** Undefined when nobody is an outsider, because the repository is not public. */
async function findInsiders(
  api: GitHubApiClient,
  associations: Map<string, string | undefined>,
): Promise<Set<string | undefined> | undefined> {
  const logins = [...associations.keys()]
  const declarations = logins.map((_, index) => `, $login${index}: String!`)
  const lookups = logins.map(
    (_, index) => `u${index}: collaborators(login: $login${index}, first: 1) { nodes { login } }`,
  )
  const document = `query($owner: String!, $repo: String!${declarations.join('')}) {
    viewer { login }
    repository(owner: $owner, name: $repo) { isPrivate ${lookups.join(' ')} }
  }`
  const variables = Object.fromEntries(logins.map((login, index) => [`login${index}`, login]))
  const { viewer, repository } = await api
    .graphqlBatchRequest<Partial<Answer>>(document, { owner: api.projectOwner, repo: api.repo, ...variables })
    .then(({ data, errors }): Answer => {
      if (!data?.viewer || !data.repository) throw graphqlFailure(errors)
      return { viewer: data.viewer, repository: data.repository }
    })
    .catch((error) => {
      logger.debug('scm', 'github:findOutsiders', 'could not find out which authors are collaborators', error)
      return readByRest(api)
    })
  if (repository.isPrivate) return undefined
  const isInsider = (login: string, index: number) => {
    const found = repository[`u${index}`]
    // Only those who can push may see the collaborators. For others, a contributor can be a maintainer.
    return found ? found.nodes.length > 0 : associations.get(login) === 'CONTRIBUTOR'
  }
  return new Set([viewer.login, ...logins.filter(isInsider)])
}

/** REST often still answers when the rate limit of GraphQL is used up. When it does not, outsiders must stay marked. */
async function readByRest(api: GitHubApiClient): Promise<Answer> {
  const [repository, user] = await Promise.all([
    api.restRequest<{ private: boolean }>(api.repoPath).catch(() => undefined),
    api.restRequest<{ login: string }>('/user').catch(() => undefined),
  ])
  return { viewer: { login: user?.login }, repository: { isPrivate: repository?.private ?? false } }
}
