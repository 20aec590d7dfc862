import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../../../test/builders/files'
import { createProjectWithTools } from '../../../../test/builders/tool-calls'

const handOff = { body: 'Good', handoff_body: '', pr_title: 'Basket', pr_head: 'basket', pr_body: '' }

/** Issue 1 is a sub-issue of epic 2. Both have an open pull request, and the epic's names the sub-issue. */
async function setUp(role: string) {
  const project = await createProjectWithTools()
  const { call, git } = await project.openTab('Ada', role, 1)
  const basket = await call('create_issue', { title: 'Basket', body: '', status: 'AI Review' })
  const shop = await call('create_issue', { title: 'Shop', body: '', issuetype: 'Epic' })
  await call('add_sub_issue', { parent_node_id: shop.node_id, child_node_id: basket.node_id })
  const epic = 'epic/ISSUE-2-shop'
  git('branch', epic)
  git('checkout', '-b', 'basket')
  git('commit', '--allow-empty', '--message', 'Basket')
  const openPr = (head: string, base: string, body: string) => call('create_pr', { title: head, head, base, body })
  await openPr('basket', epic, 'Closes #1')
  await openPr(epic, 'main', 'Closes #2, closes #1')
  const statusOf = async (issue_number: number) => (await call('get_issue', { issue_number })).status
  return { project, call, statusOf }
}

const move = (issue_number: number) => ({ issue_number, status: 'Done' })

it.each([
  { tool: 'set_issue_status', args: { items: [move(1)], end_session: true } },
  { tool: 'set_issue_status', args: { items: [move(3), move(1)] } },
  {
    tool: 'check_and_set_status',
    args: { items: [{ issue_number: 1, expected_status: 'AI Review', new_status: 'Done' }] },
  },
  { tool: 'close_issue', args: { issue_number: 1 } },
  { tool: 'complete_subtask_review', args: { ...handOff, ...move(1) } },
  { tool: 'submit_work', args: { ...handOff, ...move(1) } },
])('keeps a reviewer from finishing an issue with $tool before its pull request is merged', async ({ tool, args }) => {
  const { call, statusOf } = await setUp('reviewer')
  const reason =
    tool === 'submit_work' ? 'before its pull request is merged' : 'Pull request #1 of issue 1 is still open'
  expect(await call(tool, args)).toEqual({ error: expect.stringContaining(reason) })
  expect(await statusOf(1)).toBe('AI Review')

  await call('set_issue_status', { items: [{ issue_number: 1, status: 'In Review' }] })
  expect(await statusOf(1)).toBe('In Review')
})

it('lets a worker close an issue that nobody will do, although its pull request is open', async () => {
  const { call, statusOf } = await setUp('worker')
  await call('close_issue', { issue_number: 1, reason: 'not_planned' })
  expect(await statusOf(1)).toBe('Done')
})

it('lets a reviewer finish a merged sub-issue that the open pull request of a colleague names too', async () => {
  const { project, call, statusOf } = await setUp('reviewer')
  project.repository.git('branch', 'patch-1', 'basket')
  await call('create_pr', { title: 'Patch', head: 'patch-1', base: 'main', body: 'Closes #1' })
  project.connection.run("DELETE FROM issue_pull_request WHERE head_branch = 'patch-1'")
  await call('merge_pr', { pr_number: 1 })
  await call('complete_subtask_review', { ...handOff, ...move(1) })
  expect(await statusOf(1)).toBe('Done')
})

it('lets a reviewer finish a sub-issue that is merged into its epic, but not the epic', async () => {
  const { project, call, statusOf } = await setUp('reviewer')
  // As if they had been opened on another computer, so that only their texts and branches tell the issues.
  project.connection.run('DELETE FROM issue_pull_request')
  expect(await call('merge_pr', { pr_number: 1 })).toMatchObject({ merged: true })
  await call('complete_subtask_review', { ...handOff, ...move(1) })
  expect(await call('close_issue', { issue_number: 2 })).toEqual({ error: expect.stringContaining('Pull request #2') })
  expect([await statusOf(1), await statusOf(2)]).toEqual(['Done', 'In Review'])
})

it.each([
  { who: 'an agent that the user talks to', role: 'admin', approved: 'human_review' },
  { who: 'a reviewer of a project without human review', role: 'reviewer', approved: 'done' },
])('lets $who finish an issue with an open pull request', async ({ role, approved }) => {
  const { project, call, statusOf } = await setUp(role)
  const { path } = project.repository
  const workflow = JSON.parse(readFileSync(join(path, '.ivra/workflows.json'), 'utf8'))
  workflow.commands.review.transitions[0].to = approved
  writeFiles(path, { '.ivra/workflows.json': JSON.stringify(workflow) })
  await call('set_issue_status', { items: [move(1)] })
  expect(await statusOf(1)).toBe('Done')
})
