import { expect, it } from 'vitest'
import { createUserActs, type UserActs } from './user-acts'

const permission = { tabId: 'tab', id: 'q', toolName: 'havrindel_permission', request: {} } as never
const answer = (text: string, labels: string[]) => (acts: UserActs) => {
  const options = labels.map((label) => ({ label }))
  acts.noteAnswers({ tabId: 'tab', id: 'q', questions: [{ question: 'Go on?', options }] }, { 'Go on?': text })
}
const choice = (label: string) => answer(label, ['Merge', label])

it.each<{ name: string; act(acts: UserActs): void; counts: boolean }>([
  { name: 'a message in the chat', act: (acts) => acts.noteText('tab', 'run'), counts: true },
  { name: 'a message to the former agent', act: (acts) => acts.noteText('tab', 'former'), counts: false },
  { name: 'a letter in the terminal', act: (acts) => acts.noteInput('tab', 'm'), counts: true },
  { name: 'a pasted text', act: (acts) => acts.noteInput('tab', '\x1b[200~merge it\x1b[201~'), counts: true },
  { name: 'a choice in a terminal dialog', act: (acts) => acts.noteInput('tab', '1\r'), counts: false },
  { name: 'an arrow key', act: (acts) => acts.noteInput('tab', '\x1b[A'), counts: false },
  { name: "a terminal's report", act: (acts) => acts.noteInput('tab', '\x1b]11;rgb:ff/ff/ff\x07'), counts: false },
  { name: 'a chosen label', act: choice('Yes'), counts: false },
  { name: 'a typed answer', act: answer('Go ahead', ['Yes', 'No']), counts: true },
  { name: 'a permission', act: (acts) => acts.noteAnswers(permission, { behavior: 'allow' }), counts: false },
])('takes $name for words of the user: $counts', ({ act, counts }) => {
  const acts = createUserActs(new Map([['tab', 'run']]))
  act(acts)
  expect(acts.hasWritten('tab')).toBe(counts)
})

it('takes a choice for the word to merge only when it means nothing else', () => {
  const merges = [
    ...['Merge', 'Approve and merge', 'Approve & merge (Recommended)', '✅ Merge it now', 'Squash and merge'],
    ...['Merge the pull request', 'Merge PR #12', 'Yes, merge into main'],
  ]
  const others = [
    ...["Don't merge yet", 'Merge later, first repair the tests', 'Merge, but repair the tests first'],
    ...['Merge main into the branch', 'Merge the two functions', 'Merge conflicts: show them'],
  ]
  const counts = (label: string) => {
    const acts = createUserActs(new Map([['tab', 'run']]))
    choice(label)(acts)
    return acts.hasWritten('tab')
  }
  expect([...merges, ...others].filter(counts)).toEqual(merges)
})

it('knows what the user has typed to an agent without a run until the tab gets another agent', () => {
  const runs = new Map<string, string>()
  const acts = createUserActs(runs)
  acts.noteInput('tab', 'm')
  expect(acts.hasWritten('tab')).toBe(true)
  runs.set('tab', 'next')
  expect(acts.hasWritten('tab')).toBe(false)
})
