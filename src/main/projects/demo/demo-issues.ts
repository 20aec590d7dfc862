/*
 * Fills a demo repository on GitHub with the work items listed in the local project. The steps run
 * strictly one after another, since later ones need what earlier ones return: the epic's number
 * names the branch and goes into the sub-issues' texts, and its id links them to it. A failure
 * ends the run, apart from a label that already exists or a refused pull request.
 */
import { readProjectFile } from '@main/core/files/project-file'
import { logger } from '@main/core/logging/logger'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import type { CreateDemoIssuesRequest } from '@shared/schema/havrindel/v1/provisioning_pb'
import { connectGitHub, type DemoGitHub, isSuccess } from './demo-github'
import { cloneUrlOf, fullNameOf, inTemporaryDirectory, runGitCommands } from './demo-repository'

interface PlannedIssue {
  title: string
  body: string
  labels: string[]
}

const ISSUE_LIST = '.ivra/issues.json'
const LABELS = [
  { name: 'ivra', color: '6366f1' },
  { name: 'epic', color: 'e11d48' },
]
/**
 * GitHub's answer to input that fails validation, which includes a label name already in use.
 */
const LABEL_EXISTS = 422

const ADD_TO_BOARD =
  'mutation($input: AddProjectV2ItemByIdInput!) { addProjectV2ItemById(input: $input) { item { id } } }'
const ADD_SUB_ISSUE = 'mutation($input: AddSubIssueInput!) { addSubIssue(input: $input) { issue { id } } }'
const SET_STATUS = `mutation($input: UpdateProjectV2ItemFieldValueInput!) {
  updateProjectV2ItemFieldValue(input: $input) { projectV2Item { id } }
}`

/** Creates the labels, the epic with its branch and tracking pull request, and the sub-issues. Nothing is rolled back. */
export async function createDemoIssues(account: ProviderCredential | undefined, request: CreateDemoIssuesRequest) {
  const { projectId, statusFieldId: fieldId, statusOptions, directoryPath } = request
  const github = connectGitHub(account)
  const fullName = fullNameOf(request.owner, request.repo)
  // The token's own user, to whom the issues are assigned. Asking first also means that a rejected
  // token stops the run before anything is created.
  const assignee = await readLogin(github)
  await createLabels(github, fullName)
  // Read before the first issue is made, so a missing or malformed list leaves nothing behind but
  // the labels.
  const { epic: plannedEpic, subIssues } = readIssueList(directoryPath)

  async function createIssue({ title, body, labels }: PlannedIssue) {
    const answer = await github.post(`/repos/${fullName}/issues`, { title, body, assignees: [assignee], labels })
    if (!isSuccess(answer)) {
      throw new Error(`Failed to create issue "${title}": ${answer.status} ${github.bodyOf(answer)}`)
    }
    // `number` goes into texts and the branch name, while `node_id` is the id that the GraphQL
    // mutations take.
    return github.parse<{ number: number; node_id: string }>(answer)
  }

  // Returns the id of the board's item, which is not the issue's own id. Setting a status needs
  // the item's.
  async function addToBoard(contentId: string): Promise<string> {
    type Added = { addProjectV2ItemById: { item: { id: string } } }
    return (await github.graphql<Added>(ADD_TO_BOARD, { input: { projectId, contentId } })).addProjectV2ItemById.item.id
  }

  const epic = await createIssue(plannedEpic)
  await addToBoard(epic.node_id)
  // The branch has to be on GitHub before the pull request can name it as its head.
  const branch = await pushEpicBranch(account, fullName, epic.number)
  await openTrackingPullRequest(github, fullName, epic.number, branch)

  // The key must match the name in DEMO_STATUSES. If the request has no such option, the
  // sub-issues still go on the board, but without a status.
  const singleSelectOptionId = statusOptions['To Do']
  const subIssueNumbers: number[] = []
  // One at a time, so that the issue numbers follow the order of the list. GitHub numbers issues
  // and pull requests together: in a new repository the epic is 1, its pull request 2 and the
  // first sub-issue 3.
  for (const planned of subIssues) {
    const issue = await createIssue({ ...planned, body: planned.body.replaceAll('{{EPIC_NUMBER}}', `${epic.number}`) })
    await github.graphql(ADD_SUB_ISSUE, { input: { issueId: epic.node_id, subIssueId: issue.node_id } })
    const itemId = await addToBoard(issue.node_id)
    if (singleSelectOptionId) {
      await github.graphql(SET_STATUS, { input: { projectId, itemId, fieldId, value: { singleSelectOptionId } } })
    }
    subIssueNumbers.push(issue.number)
  }
  return { epicNumber: epic.number, subIssueNumbers }
}

async function readLogin(github: DemoGitHub): Promise<string> {
  const answer = await github.get('/user')
  if (!isSuccess(answer)) throw new Error(`Failed to get authenticated user: ${answer.status}`)
  return github.parse<{ login: string }>(answer).login
}

async function createLabels(github: DemoGitHub, fullName: string): Promise<void> {
  for (const label of LABELS) {
    const answer = await github.post(`/repos/${fullName}/labels`, label)
    // A label that is already there keeps its colour, and the loop moves on to the next.
    if (isSuccess(answer) || answer.status === LABEL_EXISTS) continue
    throw new Error(`Failed to create "${label.name}" label: ${answer.status} ${github.bodyOf(answer)}`)
  }
}

function readIssueList(directoryPath: string): { epic: PlannedIssue; subIssues: PlannedIssue[] } {
  if (!directoryPath) throw new Error('directoryPath is required for issue creation')
  const text = readProjectFile(directoryPath, ISSUE_LIST)
  if (text === undefined) throw new Error(`There is no ${ISSUE_LIST} in ${directoryPath}`)
  return JSON.parse(text)
}

/**
 * Epic 12 gets the branch `epic/ISSUE-12-enhance-shopping-cart`. Its empty commit matters, because
 * GitHub refuses a pull request whose head has no commits beyond the base.
 */
async function pushEpicBranch(account: ProviderCredential | undefined, fullName: string, epic: number) {
  const branch = `epic/ISSUE-${epic}-enhance-shopping-cart`
  // Git clones into `.` only if that folder is empty, which a newly made one is. The `--` ends the
  // options, so the URL cannot be read as one. The clone is deleted afterwards, and the pushed
  // branch is what stays.
  await inTemporaryDirectory('ivra-epic', (directory) =>
    runGitCommands(account, directory, [
      ['clone', '--', cloneUrlOf(account, fullName), '.'],
      ['checkout', '-b', branch],
      ['commit', '--allow-empty', '-m', `ISSUE-${epic} epic: initialize ${branch}`],
      ['push', '-u', 'origin', branch],
    ]),
  )
  return branch
}

/** A refusal does not stop the provisioning. */
async function openTrackingPullRequest(github: DemoGitHub, fullName: string, epic: number, head: string) {
  const body = [
    `Tracking PR for epic #${epic}.`,
    'Sub-issue PRs merge here. Human reviews the full epic via this PR.',
    `Closes #${epic}`,
  ].join('\n\n')
  // `main` is the branch that pushDemoTemplate pushes. Once this merges into the default branch,
  // the "Closes" line in the body makes GitHub close the epic.
  const pullRequest = { title: 'Epic: Enhance the Shopping Cart', head, base: 'main', draft: true, body }
  const answer = await github.post(`/repos/${fullName}/pulls`, pullRequest)
  if (isSuccess(answer)) return
  logger.warn('provisioning', 'createDemoIssues', `No tracking PR: ${answer.status} ${github.bodyOf(answer)}`)
}
