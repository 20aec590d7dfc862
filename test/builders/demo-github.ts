import { startGitHubWithPulls } from './github-pulls-stand-in'
import { connectionOf } from './graphql-stand-in'
import { Reply } from './stand-in'

type Input<Fields> = { input: Fields }

/** GitHub with the still empty repository acme/shop, and what provisioning the demo needs beyond the tracker. */
export async function startDemoGitHub({ automationDelayMs = 3000 } = {}) {
  const statuses = ['To Do', 'In Progress', 'AI Review', 'In Review', 'Done']
  const github = await startGitHubWithPulls({ statuses, automationDelayMs })
  const boards: { ownerId: string; title: string }[] = []
  const labels = new Map<string, string>()
  const organization = github.graphql.organization as (args: object) => object
  const statusField = { __typename: 'ProjectV2SingleSelectField', id: 'PVTSSF_status', name: 'Status' }

  Object.assign(github.graphql, {
    viewer: { id: 'U_ada', login: 'ada' },
    organization: (args: object) => ({ ...organization(args), id: 'O_acme' }),
    createProjectV2({ input }: Input<(typeof boards)[number]>) {
      boards.push({ ...input })
      const fields = [
        { __typename: 'ProjectV2Field' },
        { ...statusField, id: 'PVTSSF_size', name: 'Size' },
        statusField,
      ]
      return { projectV2: { id: 'PVT_7', number: 7, fields: () => connectionOf(fields) } }
    },
    updateProjectV2Field({ input }: Input<{ singleSelectOptions: { name: string }[] }>) {
      const options = input.singleSelectOptions.map(({ name }, index) => ({ id: `option-${index}`, name }))
      return { projectV2Field: { ...statusField, options } }
    },
  })
  github.addRoutes({
    'GET /repos/:owner/:repo': ({ params: { owner, repo } }) =>
      `${owner}/${repo}` === 'acme/shop'
        ? { name: 'shop', full_name: 'acme/shop', default_branch: 'main', clone_url: github.remoteUrl }
        : new Reply(404, { message: 'Not Found' }),
    'POST /repos/acme/shop/labels'({ json: { name, color } }) {
      if (labels.has(name)) return new Reply(422, { message: 'Validation Failed', documentation_url: '' })
      labels.set(name, color)
      return new Reply(201, { name, color })
    },
  })
  return { ...github, boards, labels }
}
