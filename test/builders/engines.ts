import type { Page } from 'playwright-core'
import { writeFiles } from './files'
import type { ModelStep, Turn } from './model-server'
import { installClaudeCode, type Place } from './program'

/** What differs from one engine of agents to another: in the program, in the agents' tools and in the window. */
export interface Engine {
  /** Also allows git without asking, and no other command. */
  install(place: Place, modelUrl: string): Promise<void>
  /** Chooses the engine, as SQL. Claude Code through its SDK is the default. */
  settings?: string
  run(command: string): ModelStep
  /** A question with the answers "Red" and "Blue". */
  askColour(turn: Turn): ModelStep
  /** A call of one of Ivra's tools. */
  ivra(turn: Turn, tool: string, input: object): ModelStep
  /** The text of the conversation that the window shows. */
  read(page: Page): Promise<string>
  allowCommand(page: Page): Promise<void>
  answer(page: Page, label: string): Promise<void>
}

const colours = ['Red', 'Blue'].map((label) => ({ label, description: label }))
const colourQuestion = { question: 'Which colour?', header: 'Colour', multiSelect: false, options: colours }

export const claudeCode: Engine = {
  async install(place, modelUrl) {
    await installClaudeCode(place, modelUrl)
    writeFiles(place.home, { '.claude/settings.json': '{ "permissions": { "allow": ["Bash(git *)"] } }' })
  },
  run: (command) => ({ tool: 'Bash', input: { command, description: 'Run' } }),
  askColour: () => ({ tool: 'AskUserQuestion', input: { questions: [colourQuestion] } }),
  ivra: (_turn, tool, input) => ({ tool: `mcp__havrindel__${tool}`, input }),
  read: (page) => page.getByTestId('chat-messages').filter({ visible: true }).innerText({ timeout: 1000 }),
  allowCommand: (page) =>
    page.getByRole('region', { name: 'Tool approval' }).getByRole('button', { name: 'Allow', exact: true }).click(),
  async answer(page, label) {
    const question = page.getByRole('main').getByRole('region', { name: 'Question' })
    await question.getByText(label, { exact: true }).first().click()
    await question.getByRole('button', { name: 'Submit' }).click()
  },
}
