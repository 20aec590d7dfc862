import { expect, it } from 'vitest'
import { buildIvraUri, issueUrisOf } from './issue-uri'

it.each([
  { provider: 'github', key: '#12', uri: 'ivra://issue/w1/github/%2312' },
  { provider: 'jira', key: 'PROJ-7', uri: 'ivra://issue/w1/jira/PROJ-7' },
])('names $key of $provider "$uri"', ({ provider, key, uri }) => {
  expect(buildIvraUri('w1', provider, key)).toBe(uri)
  expect(uri.startsWith(issueUrisOf('w1'))).toBe(true)
})
