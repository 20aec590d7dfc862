import type { Providers } from '@main/integrations'
import type { OpenTemplateHost } from './template-changes'

/** Opens the source control of a project's origin. Each of its operations renews an expired sign-in by itself. */
export function createTemplateHostOpener(
  providers: Pick<Providers, 'scmParamsOfRemote' | 'withSourceControl'>,
): OpenTemplateHost {
  return async (remoteUrl, { repositoryWindowId }) => {
    const params = await providers.scmParamsOfRemote(remoteUrl, repositoryWindowId)
    return (
      params && {
        commitFiles: (...args) => providers.withSourceControl(params, (host) => host.commitFiles(...args)),
        createPr: (...args) => providers.withSourceControl(params, (host) => host.createPr(...args)),
      }
    )
  }
}
