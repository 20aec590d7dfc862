import { expect, it } from 'vitest'
import { createUserTexts, type UserTexts } from './user-texts'

const question = {
  tabId: 'tab',
  id: 'q',
  questions: [{ question: 'Go on?', options: [{ label: 'Yes' }, { label: 'Merge it' }] }],
}
const permission = { tabId: 'tab', id: 'q', toolName: 'havrindel_permission', request: {} } as never

it.each<{ name: string; act(texts: UserTexts): void; counts: boolean }>([
  { name: 'a message in the chat', act: (texts) => texts.note('tab', 'run'), counts: true },
  { name: 'a message to the former agent', act: (texts) => texts.note('tab', 'former'), counts: false },
  { name: 'a letter in the terminal', act: (texts) => texts.noteInput('tab', 'm'), counts: true },
  { name: 'a pasted text', act: (texts) => texts.noteInput('tab', '\x1b[200~merge it\x1b[201~'), counts: true },
  { name: 'a choice in a terminal dialog', act: (texts) => texts.noteInput('tab', '1\r'), counts: false },
  { name: 'an arrow key', act: (texts) => texts.noteInput('tab', '\x1b[A'), counts: false },
  { name: "a terminal's report", act: (texts) => texts.noteInput('tab', '\x1b]11;rgb:ff/ff/ff\x07'), counts: false },
  { name: 'a chosen label', act: (texts) => texts.noteAnswers(question, { 'Go on?': 'Yes' }), counts: false },
  { name: 'a chosen merge', act: (texts) => texts.noteAnswers(question, { 'Go on?': 'Merge it' }), counts: true },
  { name: 'a typed answer', act: (texts) => texts.noteAnswers(question, { 'Go on?': 'Go ahead' }), counts: true },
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
