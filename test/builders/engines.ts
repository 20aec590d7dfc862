import { join } from 'node:path'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { writeFiles } from './files'
import type { ModelStep, Turn } from './model-server'
import { installOpenCode, ivraTool, OPENCODE_MODEL } from './opencode'
import { installClaudeCode, type Place } from './program'
import { terminalOf } from './terminal'

/** An engine of agents, by its differences from the others: in the program, in the agents' tools and in the window. */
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
  say(page: Page, text: string): Promise<void>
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
  async say(page, text) {
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await page.keyboard.press('Enter')
  },
  allowCommand: (page) =>
    page.getByRole('region', { name: 'Tool approval' }).getByRole('button', { name: 'Allow', exact: true }).click(),
  async answer(page, label) {
    const question = page.getByRole('main').getByRole('region', { name: 'Question' })
    await question.getByText(label, { exact: true }).first().click()
    await question.getByRole('button', { name: 'Submit' }).click()
  },
}

const ASKS = /❯ 1\. Yes/

/** Claude Code in a terminal, which the window shows. */
export const claudeCodeInTerminal: Engine = {
  ...claudeCode,
  settings: "UPDATE settings SET anthropic_engine = 'cli_terminal'",
  async install(place, modelUrl) {
    await installClaudeCode(place, modelUrl)
    place.env = { ...place.env, SHELL: '/bin/bash' }
    const database = new Database(join(place.dataDir, 'havrindel.db'), { readonly: true })
    const paths = database.prepare('SELECT directory_path FROM repositories').pluck().all() as string[]
    database.close()
    writeFiles(place.home, {
      '.bash_profile': 'PATH="$HOME/bin:$PATH"\n',
      '.claude.json': JSON.stringify({
        hasCompletedOnboarding: true,
        customApiKeyResponses: { approved: ['test'], rejected: [] },
        projects: Object.fromEntries(paths.map((path) => [path, { hasTrustDialogAccepted: true }])),
      }),
      '.claude/settings.json': JSON.stringify({
        // Auto mode would ask the model about each command.
        permissions: { disableAutoMode: 'disable', allow: ['Bash(git *)', 'mcp__havrindel__*'] },
      }),
    })
  },
  askColour: (turn) => {
    const { question, options } = colourQuestion
    return claudeCode.ivra(turn, 'ask_structured_choice', { question, options })
  },
  read: (page) => terminalOf(page).text(),
  async say(page, text) {
    await terminalOf(page).shows('for shortcuts')
    await terminalOf(page).pane.click()
    await page.keyboard.type(text)
    // Claude Code takes an Enter that follows at once for a part of the text.
    await page.waitForTimeout(400)
    await page.keyboard.press('Enter')
  },
  async allowCommand(page) {
    const terminal = terminalOf(page)
    await terminal.shows(ASKS)
    await terminal.pane.click({ position: { x: 5, y: 5 } })
    // Claude Code ignores keys for a moment after its question appears.
    const answered = async () => {
      await page.keyboard.press('Enter')
      return terminal.text()
    }
    await expect.poll(answered, { interval: 500 }).not.toMatch(ASKS)
  },
}

const modelSettings = ['preferred_model', 'pair_model', 'worker_model', 'reviewer_model', 'human_review_model']

export const openCode: Engine = {
  ...claudeCode,
  install: installOpenCode,
  settings: `UPDATE settings SET ${modelSettings.map((column) => `${column} = '${OPENCODE_MODEL}'`).join(', ')}`,
  run: (command) => ({ tool: 'bash', input: { command, description: 'Run' } }),
  askColour: () => ({ tool: 'question', input: { questions: [colourQuestion] } }),
  ivra: ivraTool,
}
