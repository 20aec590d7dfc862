/*
 * Creates a GitHub project to serve as the demo's board and gives its Status field the demo's own
 * columns. This takes two mutations, because the field's id is known only once the project exists.
 * The result holds the ids and the number that the template and issue steps expect in their
 * requests.
 */
import type { DemoGitHub } from './demo-github'

/** In the order of the board. `placeholder` stands for the option's id in the demo's template files. */
export const DEMO_STATUSES = [
  { name: 'To Do', color: 'BLUE', placeholder: 'STATUS_OPTION_TODO' },
  { name: 'In Progress', color: 'YELLOW', placeholder: 'STATUS_OPTION_IN_PROGRESS' },
  { name: 'AI Review', color: 'PURPLE', placeholder: 'STATUS_OPTION_AI_REVIEW' },
  { name: 'In Review', color: 'PINK', placeholder: 'STATUS_OPTION_IN_REVIEW' },
  { name: 'Done', color: 'GREEN', placeholder: 'STATUS_OPTION_DONE' },
]

const CREATE_PROJECT = `mutation($input: CreateProjectV2Input!) {
  createProjectV2(input: $input) {
    projectV2 { id number fields(first: 20) { nodes { ... on ProjectV2SingleSelectField { id name } } } }
  }
}`

const SET_OPTIONS = `mutation($input: UpdateProjectV2FieldInput!) {
  updateProjectV2Field(input: $input) { projectV2Field { ... on ProjectV2SingleSelectField { options { id name } } } }
}`

interface Named {
  id: string
  name: string
}

/**
 * The query asks for `id` and `name` on single-select fields only, so fields of other types come
 * back as empty objects. That is why the nodes are partial.
 */
interface CreatedProject {
  createProjectV2: { projectV2: { id: string; number: number; fields: { nodes: (Partial<Named> | null)[] } } }
}

interface UpdatedField {
  updateProjectV2Field: { projectV2Field: { options: Named[] } }
}

export async function createGitHubProjectWithStatuses(github: DemoGitHub, owner: string, repo: string) {
  const input = { ownerId: await findOwnerId(github, owner), title: boardTitleOf(repo) }
  const project = (await github.graphql<CreatedProject>(CREATE_PROJECT, { input })).createProjectV2.projectV2
  // A new GitHub project comes with a Status field, which is found by its exact name.
  const fieldId = project.fields.nodes.find((field) => field?.name === 'Status' && field.id)?.id
  if (!fieldId) throw new Error('Status field not found on newly created project')

  // The mutation sets the whole list, so the options that the project came with are replaced.
  // GitHub requires a description for each option, even an empty one.
  const singleSelectOptions = DEMO_STATUSES.map(({ name, color }) => ({ name, color, description: '' }))
  const updated = await github.graphql<UpdatedField>(SET_OPTIONS, { input: { fieldId, singleSelectOptions } })
  const { options } = updated.updateProjectV2Field.projectV2Field
  // GitHub assigns the option ids, so they are taken from the answer and keyed by name:
  // `statusOptions['To Do']` is the id of the first column.
  return {
    projectNumber: project.number,
    projectId: project.id,
    statusFieldId: fieldId,
    statusOptions: Object.fromEntries(options.map(({ id, name }) => [name, id])),
  }
}

async function findOwnerId(github: DemoGitHub, login: string): Promise<string> {
  const { viewer } = await github.graphql<{ viewer: { id: string; login: string } }>('query { viewer { id login } }')
  // GitHub ignores the case of logins.
  if (viewer.login.toLowerCase() === login.toLowerCase()) return viewer.id
  // A login other than the token's own user is taken for an organization. If there is none of that
  // name, GitHub reports an error and `graphql` throws.
  const query = 'query($login: String!) { organization(login: $login) { id } }'
  return (await github.graphql<{ organization: { id: string } }>(query, { login })).organization.id
}

/** "demo-shop-007" becomes "Demo Shop 7". */
function boardTitleOf(repo: string): string {
  // The lookahead keeps the last digit, so "000" becomes "0" and not an empty word.
  return repo
    .split('-')
    .map((word) => word.replace(/^0+(?=\d)/, '').replace(/^./, (first) => first.toUpperCase()))
    .join(' ')
}
