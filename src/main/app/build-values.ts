/// <reference types="vite/client" />
import { statSync } from 'node:fs'
import { join } from 'node:path'

// The build replaces these; a run straight from the sources has none.
const version: string = import.meta.env.IVRA_VERSION ?? '0.0.0'

export const APP_NAME = 'Ivra'
export const isPackaged: boolean = import.meta.env.IVRA_PACKAGED === true
export const commitHash: string = import.meta.env.IVRA_COMMIT ?? ''
export const buildNumber: string = import.meta.env.IVRA_BUILD_NUMBER ?? ''
export const updateBaseUrl: string = import.meta.env.VITE_UPDATE_BASE_URL ?? ''
/** Each is named singly: `import.meta.env` as a whole would build secrets in too. */
export const oauthClientIds: Record<string, string | undefined> = {
  VITE_GITHUB_CLIENT_ID: import.meta.env.VITE_GITHUB_CLIENT_ID,
  VITE_GITLAB_CLIENT_ID: import.meta.env.VITE_GITLAB_CLIENT_ID,
  VITE_AZURE_DEVOPS_CLIENT_ID: import.meta.env.VITE_AZURE_DEVOPS_CLIENT_ID,
  VITE_JIRA_CLIENT_ID: import.meta.env.VITE_JIRA_CLIENT_ID,
  VITE_BITBUCKET_CLOUD_CLIENT_ID: import.meta.env.VITE_BITBUCKET_CLOUD_CLIENT_ID,
  VITE_LINEAR_CLIENT_ID: import.meta.env.VITE_LINEAR_CLIENT_ID,
}
/** Windows packages carry a version of four parts, and the update check compares that one. */
export const appVersion = process.platform === 'win32' ? `${version}.40000` : version

/** The folder of the built main process; the pages lie inside it, the shipped data two levels above. */
const scriptDir = import.meta.dirname
export const pagesDir = join(scriptDir, 'renderer', 'main_window')
export const resourcesPath = join(scriptDir, '..', '..', 'resources')

/** When `npm start` has last built the program or its pages, in milliseconds since 1970; 0 in a package. */
export const builtAt = Math.max(
  ...['.stamp', 'renderer/.stamp'].map(
    (stamp) => statSync(join(scriptDir, stamp), { throwIfNoEntry: false })?.mtimeMs ?? 0,
  ),
)
