import type { DatabaseConnection } from '@main/core/database/connection'
import { expect, it } from 'vitest'
import { createTrackedProject } from '../../../../test/builders/tracked-project'

const TABLES = ['local_issues', 'local_comments', 'local_pull_requests', 'local_pr_comments']

it.each([
  {
    when: 'it runs',
    error: 'disk is full',
    fill: (connection: DatabaseConnection) => connection.exec('VACUUM; PRAGMA max_page_count = 1'),
  },
  {
    // On a real disk the write-ahead log is written by the commit. A deferred constraint fails at the same point.
    when: 'it commits',
    error: 'FOREIGN KEY',
    fill(connection: DatabaseConnection) {
      connection.exec('CREATE TABLE space (id REFERENCES repositories (id) DEFERRABLE INITIALLY DEFERRED)')
      for (const [index, event] of TABLES.flatMap((table) => [`INSERT ON ${table}`, `UPDATE ON ${table}`]).entries()) {
        connection.exec(`CREATE TRIGGER full_${index} AFTER ${event} BEGIN INSERT INTO space VALUES ('none'); END`)
      }
    },
  },
])('reports no write as done that fails when $when', async ({ fill, error }) => {
  const { connection, repository, createTab, handleRequest } = await createTrackedProject()
  const { id: tab_id } = await createTab('Agent', 'worker')
  for (const branch of ['task', 'other']) repository.git('branch', branch)
  const pr = { title: 'Change', head: 'task', base: 'main' }
  await handleRequest('createIssue', { tab_id, title: 'First', body: '' })
  await handleRequest('createPr', { tab_id, ...pr, body: '' })
  const stored = () => TABLES.map((table) => connection.queryAll(`SELECT * FROM ${table}`))
  const before = stored()
  fill(connection)

  const body = 'Longer than a page. '.repeat(1000)
  for (const [method, args] of Object.entries({
    createIssue: { title: 'Second' },
    quickCreateIssue: { title: 'Second' },
    editIssue: { issue_number: 1 },
    postIssueComment: { issue_number: 1 },
    createPr: { ...pr, head: 'other' },
    editPr: { pr_number: 1 },
    submitPrReview: { pr_number: 1, event: 'COMMENT' },
    postPrReviewComment: { pr_number: 1, commit_sha: 'abc', path: 'a.txt', line: 1 },
  })) {
    await expect(handleRequest(method, { tab_id, body, ...args }), method).rejects.toThrow(error)
  }
  expect(stored()).toEqual(before)
})
