import { setTimeout as sleep } from 'node:timers/promises'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { GitHubProjectsTracker } from '@main/integrations/github/github-projects-tracker'
import type { Transport } from '@main/integrations/http/api-client'
import { serviceFetch } from '@main/integrations/http/service-fetch'
import { JiraTracker } from '@main/integrations/jira/jira-tracker'
import { LinearTracker } from '@main/integrations/linear/linear-tracker'
import type { TrackerParams } from '@shared/issues'
import { type ProviderCredential, ProviderCredentialSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { startGitHub } from './github-stand-in'
import { startJira } from './jira-stand-in'
import { startLinear } from './linear-stand-in'
import { replacePublicHosts } from './public-hosts'

type Credential = Omit<MessageInitShape<typeof ProviderCredentialSchema>, '$typeName'>
type Options = { statuses?: string[]; automationDelayMs?: number }

/** Starts each service's stand-in; its `open` gives a tracker that is connected to it. */
export const remoteTrackers = {
  github: async (options?: Options) => withClient(await startGitHub(options), GitHubProjectsTracker),
  jira: async (options?: Parameters<typeof startJira>[0]) => withClient(await startJira(options), JiraTracker),
  async linear(options?: Options) {
    const linear = await startLinear(options)
    replacePublicHosts({ linearApi: linear.url })
    return withClient(linear, LinearTracker)
  },
}

/** Adds `open`, which connects a client of this class to the stand-in. */
export function withClient<Service extends { credential: Credential; params: TrackerParams }, Client>(
  service: Service,
  Class: new (credential: ProviderCredential, params: TrackerParams, transport: Transport) => Client,
) {
  function open(
    params?: TrackerParams,
    { credential, transport }: { credential?: Credential; transport?: Partial<Transport> } = {},
  ) {
    const account = create(ProviderCredentialSchema, { ...service.credential, ...credential })
    return new Class(account, { ...service.params, ...params }, { fetchFn: serviceFetch, wait: sleep, ...transport })
  }
  return { ...service, open }
}
