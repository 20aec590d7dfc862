import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { upsertIvraIssue, upsertIvraIssues } from './issue-registry'
import { buildIvraUri } from './issue-uri'

function card(key: string, title: string, parent_key?: string) {
  const ivraUri = buildIvraUri('p1', 'local', key)
  return { number: 0, key, ivraUri, title, parent_key, status: 'To Do', created_at: '', labels: [] }
}

it('registers the issues of a board with their parents, keeping ids and updating titles', async () => {
  const connection = await openTestDatabase()
  const list = () =>
    connection.queryAll<{ key: string; title: string; parent: string; id: string }>(
      `SELECT issue.issue_key AS key, issue.title, parent.issue_key AS parent, issue.id
       FROM ivra_issue AS issue JOIN ivra_issue AS parent ON parent.id = issue.parent_issue_id ORDER BY key`,
    )
  const read = (...cards: ReturnType<typeof card>[]) => upsertIvraIssues(connection, cards, 'p1', 'local')

  read(card('#2', 'Form', '#1'), card('#3', 'Alone', '#9'), card('#1', 'Login'))
  const first = list()
  expect(first).toMatchObject([
    { key: '#1', title: 'Login', parent: '#1' },
    { key: '#2', title: 'Form', parent: '#1' },
    { key: '#3', title: 'Alone', parent: '#3' },
  ])

  // The parents are on another page of the board now, and one of them is known at last.
  upsertIvraIssue(connection, { issueKey: '#9', title: 'Late', uri: buildIvraUri('p1', 'local', '#9') })
  read(card('#2', 'Login form', '#1'), card('#3', 'Alone', '#9'))
  expect(list().slice(0, 3)).toEqual([first[0], { ...first[1], title: 'Login form' }, { ...first[2], parent: '#9' }])
  read(card('#2', 'Login form'))
  expect(list()[1]).toMatchObject({ key: '#2', parent: '#2' })
})
