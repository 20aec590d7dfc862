import { expect, it } from 'vitest'
import { parseGitStatusPorcelain, withFewFiles } from './read-status'

it.each([
  {
    head: '## main...origin/main [ahead 2, behind 1]',
    state: { branch: 'main', hasUpstream: true, ahead: 2, behind: 1 },
  },
  { head: '## a.b...fork/a.b [gone]', state: { branch: 'a.b', hasUpstream: true, ahead: 0, behind: 0 } },
  { head: '## feature...origin/main [ahead 1]', state: { branch: 'feature', hasUpstream: false } },
  { head: '## feature', state: { branch: 'feature', hasUpstream: false } },
  { head: '## HEAD (no branch)', state: { branch: 'HEAD', hasUpstream: false } },
  { head: '## No commits yet on main', state: { branch: 'main', hasUpstream: false } },
  { head: '## No commits yet on main...origin/main [gone]', state: { branch: 'main', hasUpstream: true } },
  { head: '', state: { branch: '', hasUpstream: false } },
])('reads the branch of "$head"', ({ head, state }) => {
  expect(parseGitStatusPorcelain(`${head}\n`)).toMatchObject(state)
})

it('counts and lists the changed files', () => {
  const lines = ['## main', ' M a.txt', 'MM b.txt', 'R  old -> new', '?? "new file.txt"', '!! ignored', '']
  expect(parseGitStatusPorcelain(lines.join('\n'))).toMatchObject({
    staged: 2,
    modified: 2,
    untracked: 1,
    files: [
      { path: 'a.txt', status: ' M', staged: false },
      { path: 'b.txt', status: 'MM', staged: true },
      { path: 'old -> new', status: 'R ', staged: true },
      { path: '"new file.txt"', status: '??', staged: false },
      { path: 'ignored', status: '!!', staged: false },
    ],
  })
})

it('lists a file once that was removed from the index, but is still there', () => {
  const { files } = withFewFiles(parseGitStatusPorcelain('## main\nD  a.txt\n M b.txt\n?? a.txt\n'))
  expect(files.map(({ path, status }) => `${status} ${path}`)).toEqual(['?? a.txt', ' M b.txt'])
})

it('counts all files of a huge untracked folder, but lists only the first ones', () => {
  const state = parseGitStatusPorcelain(`## main\n${'?? node_modules/a.js\n'.repeat(60_000)}`)
  expect([state.untracked, state.files.length, state.unlisted]).toEqual([60_000, 5000, 55_000])
})
