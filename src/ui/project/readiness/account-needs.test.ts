// @vitest-environment happy-dom
import '../../../../test/builders/page-main-process'
import { expect, it } from 'vitest'
import { accountNeeds } from './account-needs'

it.each([
  { scmProvider: 'github', needed: true },
  { scmProvider: 'gitlab', needed: true },
  { scmProvider: 'gitlab', trackerProvider: 'jira', needed: true },
  { scmProvider: 'bitbucket-cloud', needed: false },
  { scmProvider: 'azure-devops', needed: false },
  { scmProvider: null, needed: false },
])('demands an account for the remote $scmProvider only if the settings can connect one', ({ needed, ...project }) => {
  const needs = accountNeeds({ credentials: undefined, projectId: 'shop', trackerProvider: 'local', ...project })
  expect(needs.needsScmCredential).toBe(needed)
})
