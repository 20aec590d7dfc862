import { expect, it } from 'vitest'
import { createUserTexts, type UserTexts } from './user-texts'

const permission = { tabId: 'tab', id: 'q', toolName: 'havrindel_permission', request: {} } as never
const answer = (text: string) => (texts: UserTexts) => {
  const options = ['Yes', 'Approve and merge', "Don't merge yet"].map((label) => ({ label }))
  texts.noteAnswers({ tabId: 'tab', id: 'q', questions: [{ question: 'Go on?', options }] }, { 'Go on?': text })
}

it.each<{ name: string; act(texts: UserTexts): void; counts: boolean }>([
  { name: 'a message in the chat', act: (texts) => texts.note('tab', 'run'), counts: true },
  { name: 'a message to the former agent', act: (texts) => texts.note('tab', 'former'), counts: false },
  { name: 'a letter in the terminal', act: (texts) => texts.noteInput('tab', 'm'), counts: true },
  { name: 'a pasted text', act: (texts) => texts.noteInput('tab', '\x1b[200~merge it\x1b[201~'), counts: true },
  { name: 'a choice in a terminal dialog', act: (texts) => texts.noteInput('tab', '1\r'), counts: false },
  { name: 'an arrow key', act: (texts) => texts.noteInput('tab', '\x1b[A'), counts: false },
  { name: "a terminal's report", act: (texts) => texts.noteInput('tab', '\x1b]11;rgb:ff/ff/ff\x07'), counts: false },
  { name: 'a chosen label', act: answer('Yes'), counts: false },
  { name: 'the choice to merge', act: answer('Approve and merge'), counts: true },
  { name: 'the choice to wait', act: answer("Don't merge yet"), counts: false },
  { name: 'a typed answer', act: answer('Go ahead'), counts: true },
  { name: 'a permission', act: (texts) => texts.noteAnswers(permission, { behavior: 'allow' }), counts: false },
])('takes $name for words of the user: $counts', ({ act, counts }) => {
  const texts = createUserTexts(new Map([['tab', 'run']]))
  act(texts)
  expect(texts.isIn('tab')).toBe(counts)
})

it('knows what the user has typed to an agent without a run until the tab gets another agent', () => {
  const runs = new Map<string, string>()
  const texts = createUserTexts(runs)
  texts.noteInput('tab', 'm')
  expect(texts.isIn('tab')).toBe(true)
  runs.set('tab', 'next')
  expect(texts.isIn('tab')).toBe(false)
})
