// @vitest-environment happy-dom
import { fireEvent, screen } from '@testing-library/react'
import { type AgentQuestion, changeDraft } from '@ui/session/conversation'
import { expect, it, vi } from 'vitest'
import { renderPage } from '../../../../test/builders/render-page'
import { ChatComposer } from '../composer/chat-composer'
import { WhileShown } from '../tab/while-shown'
import { ChatPrompts } from './chat-prompts'

/**
 * Looks the button up at each call, so it is the one drawn at that moment.
 */
const submit = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Submit' })

it('decides an approval, and ignores the second click of a double click', () => {
  const onDecide = vi.fn()
  const input = { command: 'make' }
  const pendingApproval = { toolName: 'Bash', toolUseID: '1', input, warning: 'This changes the branch "main".' }
  renderPage(<ChatPrompts pendingApproval={pendingApproval} approvalCount={4} onDecide={onDecide} />)
  screen.getByText('1 of 4')
  screen.getByText('This changes the branch "main".')
  for (const name of ['Deny', 'Always allow Bash', 'Allow']) {
    // A browser sends a double click as two clicks with a detail of 1 and 2. Six clicks are made
    // here, and three decisions are expected.
    for (const detail of [1, 2]) fireEvent.click(screen.getByRole('button', { name }), { detail })
  }
  expect(onDecide.mock.calls).toEqual([
    ['1', { behavior: 'deny', message: 'User denied' }],
    ['1', { behavior: 'allow', updatedInput: input, alwaysAllow: true }],
    ['1', { behavior: 'allow', updatedInput: input, alwaysAllow: false }],
  ])
})

// When the source and target branch are the same, the text names it once. The two flags narrow
// what is always allowed to the session or the issue; without them the grant holds for any agent.
it.each([
  { input: { branch: 'fix', into: 'main' }, text: 'Push fix to main', always: 'any agent to change main' },
  {
    input: { branch: 'staging', into: 'staging', forSession: true },
    text: 'Push to staging',
    always: 'changes to staging in this session',
  },
  {
    input: { branch: 'revision', into: 'checkout', forIssue: true },
    text: 'Push revision to checkout',
    always: 'changes to checkout for this issue',
  },
])('says what a push changes, and what is always allowed: $text', ({ input, text, always }) => {
  renderPage(<ChatPrompts pendingApproval={{ toolName: 'Push', toolUseID: '1', input }} onDecide={() => {}} />)
  screen.getByText(text)
  screen.getByRole('button', { name: `Always allow ${always}` })
})

// The first two are names as an agent sends them, and get a readable title. A name from an MCP
// server is shown unchanged.
it.each([
  { toolName: 'bash', title: 'Bash' },
  { toolName: 'external_directory', title: 'Path outside the project' },
  { toolName: 'mcp__github__create_issue', title: 'mcp__github__create_issue' },
])('calls a request for $toolName "$title"', ({ toolName, title }) => {
  renderPage(<ChatPrompts pendingApproval={{ toolName, toolUseID: '1', input: {} }} onDecide={() => {}} />)
  // Limits the search to the heading, as the name may turn up in the summary too.
  screen.getByText(title, { selector: 'strong' })
})

it('says for whom a command is always allowed', () => {
  // One of the two rules is shared, so the title has to list them separately, with a line for each
  // audience.
  const rules = ['Bash(pnpm install *)', 'Bash(rm x)']
  const approval = { toolName: 'Bash', toolUseID: '1', input: {}, rules, sharedRules: ['Bash(pnpm install *)'] }
  renderPage(<ChatPrompts pendingApproval={approval} onDecide={() => {}} />)
  expect(screen.getByRole('button', { name: /^Always allow/ }).title).toBe(
    'For all Claude Code agents of this project: Bash(pnpm install *)\nFor this agent only: Bash(rm x)',
  )
})

it('says that all agents may then change the default branch, unless the user is asked each time', () => {
  // Draws the prompt for one input and gives the title of the button, or undefined when there is
  // no such button.
  const buttonFor = (input: object) => {
    const approval = { toolName: 'Push', toolUseID: '1', input: { branch: 'fix', into: 'main', ...input } }
    const { unmount } = renderPage(<ChatPrompts pendingApproval={approval} onDecide={() => {}} />)
    const button = screen.queryByRole('button', { name: /^Always allow/ })
    // Clears the page for the next call, which would otherwise find two prompts. The button that
    // was found keeps its title.
    unmount()
    return button?.title
  }
  expect(buttonFor({})).toMatch(/^For all agents .* main\n.* "Merge without asking" in the project settings/)
  // With private commits in the push there is no lasting permission to give, so the button is
  // missing altogether.
  expect(buttonFor({ privateCommits: 1 })).toBeUndefined()
})

it('lets no gap hide the end of a command', () => {
  // Two gaps are long enough to push the dangerous end out of sight: 50 line breaks, which are 49
  // empty lines, and 3000 spaces. The single empty line after "make" is harmless and stays.
  const command = `make\n\ntest${'\n'.repeat(50)}rm -rf ~${' '.repeat(3000)}/work`
  const { container } = renderPage(
    <ChatPrompts pendingApproval={{ toolName: 'Bash', toolUseID: '1', input: { command } }} onDecide={() => {}} />,
  )
  const text = container.querySelector('p')
  // The long gaps are cut out of the text, so the end of the command follows directly.
  expect(text?.textContent).toBe('Run command: make\n\ntest\n\nrm -rf ~/work')
  // The size of a gap stands in an attribute and not in the text, where it could be taken for a
  // part of the command.
  const gaps = [...(text?.querySelectorAll('[data-gap]') ?? [])].map((gap) => gap.getAttribute('data-gap'))
  expect(gaps).toEqual(['49 empty lines', '3000 spaces'])
})

it('takes the focus when its chat is opened, and not when a prompt arrives while the user is elsewhere', async () => {
  // Without an id the chat has no prompt. A different id makes it a new prompt.
  const page = (isShown: boolean, toolUseID?: string) => (
    <>
      <input aria-label="Search" />
      <aside aria-label="Preview" tabIndex={-1}>
        <div role="tabpanel" aria-label="Summary" tabIndex={-1} />
      </aside>
      <WhileShown isShown={isShown}>
        <ChatPrompts
          pendingApproval={toolUseID ? { toolName: 'Bash', toolUseID, input: {} } : undefined}
          onDecide={() => {}}
        />
      </WhileShown>
    </>
  )
  // Names the focused element by its label, which makes a failure readable.
  const focused = () => document.activeElement?.getAttribute('aria-label')
  const { rerender } = renderPage(page(true))
  // Lets timers run that were set while the chat was first drawn, so that none of them moves the
  // focus later in the test.
  await new Promise((resolve) => setTimeout(resolve))
  screen.getByLabelText('Search').focus()
  rerender(page(true, '1'))
  // The prompt has just arrived in a chat that was already open, and the user is in a field.
  expect(focused()).toBe('Search')
  // Hiding the chat and showing it again counts as opening it, and now the waiting prompt gets the
  // focus.
  rerender(page(false, '1'))
  rerender(page(true, '1'))
  expect(focused()).toBe('Tool approval')
  // These two can hold the focus but take no text, so a new prompt may take it from them. The id
  // changes in each round to make the prompt a new one.
  for (const place of ['Preview', 'Summary']) {
    screen.getByLabelText(place).focus()
    rerender(page(true, `after ${place}`))
    expect(focused()).toBe('Tool approval')
  }
})

// Unlike the search field in the test above, these fields lie in a modal dialog and in the
// navigation, and keep the focus even when a chat is opened.
it.each(['Token', 'Name'])('leaves the focus in the field "%s" when the view moves on to another chat', (label) => {
  const pendingApproval = { toolName: 'Bash', toolUseID: '1', input: {} }
  // The approval, the question and the composer, which is told to want the focus, are all
  // candidates for it here.
  const pendingQuestion = { tabId: 'next', questions: [{ question: 'Why?', options: [] }] }
  const page = (isShown: boolean) => (
    <>
      <div role="dialog" aria-modal="true">
        <input aria-label="Token" type="password" />
      </div>
      <nav>
        <input aria-label="Name" />
      </nav>
      <WhileShown isShown={isShown}>
        <ChatPrompts {...{ pendingApproval, pendingQuestion }} onDecide={() => {}} onAnswer={() => {}} />
        <ChatComposer tabId="next" onSend={() => {}} onStop={() => {}} isLoading={false} wantsFocus />
      </WhileShown>
    </>
  )
  const { rerender } = renderPage(page(false))
  screen.getByLabelText(label).focus()
  rerender(page(true))
  // Fails if the question is not drawn, in which case the focus would have stayed for the wrong
  // reason.
  screen.getByRole('textbox', { name: 'Why?' })
  expect(document.activeElement).toBe(screen.getByLabelText(label))
})

it('submits once every question has a valid answer', () => {
  const onAnswer = vi.fn()
  // Builds new objects on each call, so a later render passes equal questions that are not the
  // same ones.
  const ask = (): AgentQuestion[] => [
    { question: 'Which?', multiSelect: true, options: ['a', 'b, c', 'd'].map((label) => ({ label })) },
    { question: 'Branch?', options: [], otherValidate: (text) => (text.includes(' ') ? 'No blanks' : undefined) },
  ]
  const prompts = () => <ChatPrompts pendingQuestion={{ tabId: 't', questions: ask() }} onAnswer={onAnswer} />
  const { rerender } = renderPage(prompts())
  // The last click takes "b, c" back. What is left is d, Other and a, and the answer lists the
  // options in the order of the clicks, with the typed text at the end.
  for (const name of ['d', 'b, c', 'Other', 'a', 'b, c']) fireEvent.click(screen.getByRole('checkbox', { name }))
  fireEvent.change(screen.getByRole('textbox', { name: 'Which?' }), { target: { value: 'e' } })
  const branch = screen.getByRole('textbox', { name: 'Branch?' })
  fireEvent.change(branch, { target: { value: 'my branch' } })
  // Enter submits, but not while an answer is invalid: the message shows and the button stays
  // disabled.
  fireEvent.keyDown(branch, { key: 'Enter' })
  expect([screen.getByRole('alert').textContent, submit().disabled]).toEqual(['No blanks', true])

  // The validator refuses blanks, yet this passes and arrives with its blank at the end. So the
  // text is checked without the outer blanks, and answered as it was typed.
  fireEvent.change(branch, { target: { value: 'mine ' } })
  // While an input method is composing, Enter confirms a character. It must not submit, so the one
  // recorded call comes from the next key press.
  fireEvent.keyDown(branch, { key: 'Enter', isComposing: true })
  fireEvent.keyDown(branch, { key: 'Enter' })
  expect(onAnswer.mock.calls).toEqual([[{ 'Which?': 'd, a, e', 'Branch?': 'mine ' }]])

  rerender(prompts())
  // The same questions asked again start without answers.
  expect(submit().disabled).toBe(true)
})

it('keeps a typed answer when the chat is drawn anew, and takes no focus from a half-written message', () => {
  const questions = [{ question: 'Why?', options: [] }]
  const prompts = () => <ChatPrompts pendingQuestion={{ tabId: 'kept', questions }} onAnswer={() => {}} />
  const answer = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Why?' })
  // A draft in the composer of the same tab means that the user is in the middle of writing, so
  // the question leaves the focus alone.
  changeDraft('kept', () => ({ text: 'Please do' }))
  const { unmount } = renderPage(prompts())
  expect(document.activeElement).not.toBe(answer())
  fireEvent.change(answer(), { target: { value: 'Because' } })
  unmount()

  renderPage(prompts())
  // The answer outlived the component, so it is kept outside it and found again when the chat is
  // drawn.
  expect(answer().value).toBe('Because')
  fireEvent.click(submit())
  // Submitting clears the kept text even though the question is still passed in.
  expect(answer().value).toBe('')
})
