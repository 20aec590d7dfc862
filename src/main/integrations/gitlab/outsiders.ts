import { logger } from '@main/core/logging/logger'
import type { AuthoredText } from '@shared/issues'
import { readAll } from '../http/numbered-pages'
import type { GitLabApiClient } from './gitlab-api-client'

export interface Author {
  id: number
  username: string
}

type OptionalAuthor = Author | null

/**
 * Gives a function that marks the texts of outsiders. One request finds out which authors are members; more follow only
 * when somebody is not.
 */
export async function findOutsiders(
  api: GitLabApiClient,
  authors: OptionalAuthor[],
): Promise<(author: OptionalAuthor) => AuthoredText> {
  const others = new Set(authors.flatMap((author) => author?.id ?? []))
  try {
    if (others.size > 0) {
      const query = { user_ids: [...others].join(',') }
      const members = await readAll(api.entries<Author>(`${api.projectPrefix}/members/all`, query))
      for (const { id } of members) others.delete(id)
    }
    if (others.size > 0) {
      const [{ visibility }, user] = await Promise.all([
        api.restRequest<{ visibility?: string }>(api.projectPrefix),
        api.restRequest<Author>('/user'),
      ])
      others.delete(user.id)
      // Elsewhere, only people of the same organisation can write.
      if (visibility !== 'public') others.clear()
    }
  } catch (error) {
    logger.debug('scm', 'gitlab:findOutsiders', 'could not find out which authors belong to the project', error)
    others.clear()
  }
  return (author) => (author && others.has(author.id) ? { isFromOutsider: true } : {})
}
