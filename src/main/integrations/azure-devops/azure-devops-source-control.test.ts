import { create } from '@bufbuild/protobuf'
import { AuthMethod, ProviderCredentialSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { expect, it } from 'vitest'
import { addPullRequest, remoteHosts } from '../../../../test/builders/remote-hosts'
import { testProviderConnection } from '../credentials/connection-tests'

it('sends a sign-in as Bearer, and reports the page for an expired one as status 401', async () => {
  const { open, tokens, requests } = await remoteHosts['azure-devops']()
  const scm = open({}, { credential: { token: 'oauth-1', authMethod: AuthMethod.OAUTH } })
  // The settings have no form for this host.
  const message = expect.stringContaining("Do this on the service's web page instead")
  await expect(scm.listPrs()).rejects.toMatchObject({ status: 401, message })
  tokens.add('oauth-1')
  expect(await scm.listPrs()).toEqual([])
  expect(requests[0]?.headers['x-tfs-fedauthredirect']).toBe('Suppress')
})

it('fails when the deletion of a branch is refused with status 200, and passes over deleted comments', async () => {
  const { hosted, open } = await remoteHosts['azure-devops']()
  addPullRequest(hosted, { head: 'feature' })
  await expect(open().deleteBranch('main')).rejects.toThrow('rejectedByPolicy')

  for (const body of ['', 'Kept']) hosted.addComment(1, body)
  expect((await open().listPrComments(1)).comments).toMatchObject([{ body: 'Kept' }])
})

it('reports the sign-in page as a refused token in the connection test', async () => {
  const account = create(ProviderCredentialSchema, { token: 'expired' })
  const outcome = await testProviderConnection(
    'azure-devops',
    account,
    async () => new Response('<html>', { status: 203 }),
  )
  expect(outcome).toMatchObject({ success: false, message: 'Azure DevOps API returned 401' })
})
