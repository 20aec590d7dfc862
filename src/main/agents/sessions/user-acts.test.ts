import { expect, it } from 'vitest'
import { createUserActs, type UserActs } from './user-acts'

const permission = { tabId: 'tab', id: 'q', toolName: 'havrindel_permission', request: {} } as never
const answer = (text: string) => (acts: UserActs) => {
  const options = ['Yes', 'Approve and merge', "Don't merge yet"].map((label) => ({ label }))
  acts.noteAnswers({ tabId: 'tab', id: 'q', questions: [{ question: 'Go on?', options }] }, { 'Go on?': text })
}

it.each<{ name: string; act(acts: UserActs): void; counts: boolean }>([
  { name: 'a message in the chat', act: (acts) => acts.noteText('tab', 'run'), counts: true },
  { name: 'a message to the former agent', act: (acts) => acts.noteText('tab', 'former'), counts: false },
  { name: 'a letter in the terminal', act: (acts) => acts.noteInput('tab', 'm'), counts: true },
  { name: 'a pasted text', act: (acts) => acts.noteInput('tab', '\x1b[200~merge it\x1b[201~'), counts: true },
  { name: 'a choice in a terminal dialog', act: (acts) => acts.noteInput('tab', '1\r'), counts: false },
  { name: 'an arrow key', act: (acts) => acts.noteInput('tab', '\x1b[A'), counts: false },
  { name: "a terminal's report", act: (acts) => acts.noteInput('tab', '\x1b]11;rgb:ff/ff/ff\x07'), counts: false },
  { name: 'a chosen label', act: answer('Yes'), counts: false },
  { name: 'the choice to merge', act: answer('Approve and merge'), counts: true },
  { name: 'the choice to wait', act: answer("Don't merge yet"), counts: false },
  { name: 'a typed answer', act: answer('Go ahead'), counts: true },
  { name: 'a permission', act: (acts) => acts.noteAnswers(permission, { behavior: 'allow' }), counts: false },
])('takes $name for words of the user: $counts', ({ act, counts }) => {
  const acts = createUserActs(new Map([['tab', 'run']]))
  act(acts)
  expect(acts.hasWritten('tab')).toBe(counts)
})

it('knows what the user has typed to an agent without a run until the tab gets another agent', () => {
  const runs = new Map<string, string>()
  const acts = createUserActs(runs)
  acts.noteInput('tab', 'm')
  expect(acts.hasWritten('tab')).toBe(true)
  runs.set('tab', 'next')
  expect(acts.hasWritten('tab')).toBe(false)
})
