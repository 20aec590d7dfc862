import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { board, type Steps } from './agent-script'
import type { Engine } from './engines'
import { holdGit } from './held-git'
import { type ModelStep, startModelServer, type Turn } from './model-server'
import { createPlaceWithProjects } from './open-projects'
import { callFromPage } from './page-calls'
import { startProgram } from './program'
import { reload } from './terminal'

/** A run of an agent, which is interrupted at one of its stages and then still ends with the answer "Finished". */
interface InterruptedRun {
  stage: string
  /** The task of a new chat, or the title of an issue that a worker takes. */
  chat?: string
  issue?: string
  /** A part of the git command that is interrupted. Without it, the agent is at work. */
  during?: string
  /** The user merges the issue's pull request. */
  isMerge?: true
  agent(turn: AgentTurn): Steps<ModelStep>
  /** The user's part after the interruption. */
  user?(window: { page: Page; engine: Engine; isRestarted: boolean }): Promise<void>
}

interface AgentTurn {
  turn: Turn
  engine: Engine
  /** The agent has its task from an earlier turn. */
  isResumed: boolean
  interrupted: Promise<void>
}

const MERGED_BRANCH = 'Price'

const RUNS: InterruptedRun[] = [
  { stage: 'its tab is being made', chat: 'Add a checkout', during: 'worktree add --no-track', agent: finish },
  {
    stage: 'its agent has not answered yet',
    chat: 'Explain the search',
    async *agent({ interrupted }) {
      await interrupted
      return yield* finish()
    },
  },
  {
    stage: 'its agent asks a question',
    chat: 'Choose a colour',
    async *agent({ turn, engine }) {
      const colour = yield engine.askColour(turn)
      return colour.includes('Blue') ? 'Finished' : colour
    },
    user: ({ page, engine }) => engine.answer(page, 'Blue'),
  },
  {
    stage: 'its agent writes its answer',
    chat: 'Describe the cart',
    async *agent({ engine, isResumed, interrupted }) {
      if (isResumed) return 'Finished'
      yield engine.run('git status')
      return (async function* () {
        yield 'It is '
        await interrupted
        yield 'Finished'
      })()
    },
    async user({ page, engine, isRestarted }) {
      if (!isRestarted) return
      await page.getByText('The agent was interrupted before it had finished').filter({ visible: true }).waitFor()
      await engine.say(page, 'Go on')
    },
  },
  { stage: 'its branch is being made', issue: 'Basket', during: '-basket', agent: finish },
  {
    stage: 'its agent works',
    issue: 'Payment',
    async *agent({ turn, engine, isResumed, interrupted }) {
      if (isResumed) return 'Finished'
      const items = [{ issue_number: taskOf(turn).issueNumber, status: 'In Progress' }]
      yield engine.ivra(turn, 'set_issue_status', { ...board, items })
      await interrupted
      return 'Finished'
    },
  },
  {
    stage: 'its agent waits for a permission',
    issue: 'Login',
    async *agent({ engine }) {
      const output = yield engine.run('node -p "6*7"')
      return output.includes('42') ? 'Finished' : output
    },
    user: ({ page, engine }) => engine.allowCommand(page),
  },
  {
    stage: 'it is handed over to review',
    issue: 'Receipt',
    during: 'review-pr-',
    async *agent({ turn, engine }) {
      const { route, issueNumber, facts } = taskOf(turn)
      if (route !== 'work') return route ? 'Finished' : 'Understood'
      yield engine.run('git commit --allow-empty -m Receipt')
      const pullRequest = { title: 'Receipt', head: JSON.parse(facts).taskBranch, base: 'main' }
      yield engine.ivra(turn, 'create_pr', { ...pullRequest, body: `Closes #${issueNumber}` })
      const items = [{ issue_number: issueNumber, status: 'AI Review' }]
      yield engine.ivra(turn, 'set_issue_status', { ...board, items, forward_to: 'review' })
      return 'Handed over'
    },
  },
  { stage: 'its pull request is merged', issue: 'Price', isMerge: true, during: 'branch -d', agent: finish },
]

async function* finish(): Steps {
  yield* []
  return 'Finished'
}

const INTERRUPTIONS = ['a reload of the page', 'a quit', 'a kill']

/**
 * Tests that nothing is lost or done twice when the page or the program ends, with a run at each stage at once. All
 * engines with all interruptions take a quarter of an hour, so only the `usual` ones run without IVRA_ALL_INTERRUPTIONS.
 */
export function testInterruptedRuns(engine: Engine, usual: string[] = []): void {
  for (const interruption of INTERRUPTIONS) {
    const isIncluded = usual.includes(interruption) || Boolean(process.env.IVRA_ALL_INTERRUPTIONS)
    const name = `takes up a run at each of its stages after ${interruption}, and does nothing twice`
    const test = async () => {
      const isRestarted = !interruption.includes('reload')
      const { outcomes, given, comments, heard } = await interruptRuns(engine, interruption)

      expect(outcomes).toEqual(Object.fromEntries(RUNS.map(({ stage }) => [stage, 'Finished'])))
      // An agent that had not answered is started anew.
      const isAnew = (task: string) => isRestarted && task === 'Explain the search'
      const tasks = RUNS.flatMap(({ chat, issue }) => chat ?? issue ?? [])
      expect(given.sort()).toEqual([...tasks, ...tasks.filter(isAnew), 'Receipt for review'].sort())
      expect(comments).toEqual(['PR #1 merged successfully. Issue moved to Done.'])
      // Nobody has refused what the agents had asked.
      expect(heard.match(/doesn't want to|User denied|rejected/)).toBeNull()
    }
    it.runIf(isIncluded)(name, test, 300_000)
  }
}

async function interruptRuns(engine: Engine, interruption: string) {
  /** Each time that an agent was given a task. */
  const given: string[] = []
  let markInterrupted = () => {}
  const interrupted = new Promise<void>((resolve) => (markInterrupted = resolve))
  const runOf = (text: string) => RUNS.find(({ chat, issue = '' }) => text.includes(chat ?? issue))
  const model = await startModelServer(async function* (turn) {
    const run = runOf(JSON.stringify(turn.request.messages))
    if (!run) return `Understood: ${turn.prompt}`
    const isResumed = runOf(turn.prompt) !== run
    const suffix = taskOf(turn).route === 'review-forwarded' ? ' for review' : ''
    if (!isResumed) given.push(`${run.chat ?? run.issue}${suffix}`)
    return yield* run.agent({ turn, engine, isResumed, interrupted })
  })

  const place = await createPlaceWithProjects(['shop'])
  await engine.install(place, model.url)
  const git = holdGit(place)
  const database = new Database(join(place.dataDir, 'havrindel.db'))
  onTestFinished(() => void database.close())
  if (engine.settings) database.exec(engine.settings)
  // This tab only calls tools for the test. It has no worktree, so no issue must go to it.
  database.exec("UPDATE repository_window_tab SET repository_window_tab_role_id = NULL WHERE id = 'shop-agent'")
  const column = (sql: string) => database.prepare(sql).pluck().all() as string[]
  const [cwd] = column('SELECT directory_path FROM repositories')
  for (const command of [
    ...['add --all', 'commit --message Set-up', `checkout -b ${MERGED_BRANCH}`],
    ...['commit --allow-empty --message Price', 'checkout main'],
  ]) {
    execFileSync('git', command.split(' '), { cwd, stdio: 'pipe' })
  }
  const first = await startProgram(place)
  let page = await first.window('/repository/shop')
  page.setDefaultTimeout(60_000)
  await page.getByRole('button', { name: 'Board', exact: true }).click()
  for (const name of ['Ada', 'Bob']) {
    const worker = { repositoryWindowId: 'shop', name, role: 'worker' }
    await callFromPage(page, RepositoryWindowService.method.createTab, worker)
  }
  await reload(page)
  const callTool = await place.connectAgent('shop')
  const rowOf = ({ chat, issue }: InterruptedRun) => page.getByTestId(/^tab-/).filter({ hasText: chat ?? issue })
  const preview = page.getByRole('complementary', { name: 'Preview' })

  async function begin({ chat, issue = '', during, isMerge }: InterruptedRun) {
    if (during) git.hold(during)
    if (chat) {
      await page.getByRole('button', { name: 'New Task' }).first().click()
      await page.getByRole('textbox', { name: 'Task' }).fill(chat)
      await page.keyboard.press('Enter')
      // The view changes to a new chat as soon as its tab is made.
      if (!during) await expect.poll(() => engine.read(page).catch(String), { timeout: 60_000 }).toContain(chat)
      return
    }
    await callTool('quick_create_issue', { title: issue, body: '', status: isMerge ? 'In Review' : 'To Do' })
    const [issue_number] = column('SELECT max(number) FROM local_issues')
    if (!isMerge) return callTool('add_label', { issue_number, dispatch: true })

    const body = `Closes #${issue_number}`
    await callTool('create_pr', { title: issue, head: MERGED_BRANCH, base: 'main', body })
    await page.getByRole('button', { name: 'Board', exact: true }).click()
    const card = page.getByRole('main').locator('[data-card]').filter({ hasText: issue })
    await card.hover()
    await card.getByRole('button', { name: 'Review' }).click()
    await preview.getByText('Ready to merge').waitFor()
  }
  async function merge(run: InterruptedRun) {
    await rowOf(run).click()
    await preview.getByRole('button', { name: 'Merge', exact: true }).click()
    await page.getByRole('dialog').getByRole('button', { name: 'Merge', exact: true }).click()
  }
  const reach = ({ during, chat, issue }: InterruptedRun) =>
    during ? git.untilHeld(during) : expect.poll(() => given, { timeout: 60_000 }).toContain(chat ?? issue)

  // Ivra gives up a git command after 30 seconds, so these are begun last, and the making of worktrees is held after all.
  const merges = RUNS.filter(({ isMerge }) => isMerge)
  const atAgent = RUNS.filter(({ during }) => !during)
  const atGit = RUNS.filter(({ during, isMerge }) => during && !isMerge).toReversed()
  for (const run of [...merges, ...atAgent]) await begin(run)
  for (const run of atAgent) await reach(run)
  for (const run of atGit) await begin(run).then(() => reach(run))
  // Its dialog covers the window.
  for (const run of merges) await merge(run).then(() => reach(run))

  const isRestarted = !interruption.includes('reload')
  if (isRestarted) first.program.kill(interruption === 'a kill' ? 'SIGKILL' : 'SIGINT')
  else await reload(page)
  git.release()
  if (isRestarted) {
    await first.exited
    page = await (await startProgram(place)).window('/repository/shop')
    page.setDefaultTimeout(30_000)
  }
  markInterrupted()

  const outcomes: Record<string, string> = {}
  for (const run of RUNS) {
    // A click while the window is still opening may be overtaken by the view that it restores.
    const read = async () => {
      await rowOf(run).click({ timeout: 1000 })
      return engine.read(page)
    }
    await rowOf(run).click()
    const hasFinished = async () => {
      await run.user?.({ page, engine, isRestarted })
      await expect.poll(() => read().catch(String), { timeout: 60_000, interval: 200 }).toContain('Finished')
      return 'Finished'
    }
    outcomes[run.stage] = await hasFinished().catch(async (error) => `${error}\n${await read().catch(String)}`)
  }
  const heard = JSON.stringify(model.requests.map(({ messages }) => messages))
  return { outcomes, given, heard, comments: column('SELECT body FROM local_comments') }
}

/** The first message to a worker or reviewer. The review's instructions, which come before it, name the marker too. */
function taskOf({ prompt }: Turn) {
  const [, route = '', issueNumber, facts = ''] = /^\[route:([\w-]+)] (\d+)\s(.*)/m.exec(prompt) ?? []
  return { route, issueNumber: Number(issueNumber), facts }
}
