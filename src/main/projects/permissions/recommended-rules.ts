import { readProjectFile } from '@main/core/files/project-file'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { listOf, objectOf } from '@shared/json-object'
import { RECOMMENDED_PERMISSIONS } from '@shared/recommended-permissions'
import { allowLocally, hasTrackedLocalSettings, LOCAL_SETTINGS } from '../workflow/local-permissions'

/**
 * Lets a window offer the recommended rules for a clone that is set up for Ivra already. The clone's own rules are not
 * this user's grants, so without them agents would ask at each commit.
 */
export function registerRecommendedRules(endpoint: WindowEndpoint): void {
  endpoint.handle('permissions.areRecommendedAllowed', (_window, directory) => areRecommendedAllowed(directory))
  endpoint.handle('permissions.allowRecommended', (_window, directory) =>
    allowLocally(directory, RECOMMENDED_PERMISSIONS),
  )
}

async function areRecommendedAllowed(directory: string): Promise<boolean> {
  try {
    const settings = objectOf(JSON.parse(readProjectFile(directory, LOCAL_SETTINGS) ?? '{}'))
    const allowed = listOf(objectOf(settings.permissions).allow)
    // Earlier versions allowed "Read" as a whole.
    const isAllowed = (rule: string) => allowed.includes(rule) || allowed.includes(rule.replace('(./**)', ''))
    if (!RECOMMENDED_PERMISSIONS.every(isAllowed)) return false
    return !(await hasTrackedLocalSettings(directory))
  } catch {
    return false
  }
}
