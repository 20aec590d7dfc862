import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { withAgent } from './agent.mjs'
import { median } from './median.mjs'
import { withProgram } from './program.mjs'

const ROUNDS = 5
const LINES = 5000

/** A pull request's diff in which every line of a TypeScript file has changed. */
export function measure(folder) {
  return withProgram(folder, (program) =>
    withAgent(program, folder, async ({ projectId, tabId, callTool }) => {
      const directory = join(folder, 'project')
      const git = (...args) =>
        execFileSync('git', ['-C', directory, ...args], { env: { ...process.env, HOME: folder } })
      const commit = (word) => {
        writeFileSync(join(directory, 'prices.ts'), sourceWith(word))
        git('add', 'prices.ts')
        git('commit', '--quiet', '--message', word)
      }
      commit('net')
      git('checkout', '--quiet', '-b', 'prices')
      commit('gross')
      git('checkout', '--quiet', 'main')
      await callTool('create_pr', { title: 'Prices', head: 'prices', base: 'main', body: '' })

      // An agent without a session cannot be opened, but its terminal can, and the preview panel comes with it.
      const { createSubtab } = RepositoryWindowService.method
      const { subtab } = await program.call(createSubtab, { repositoryWindowTabId: tabId })
      const page = await program.openProject(projectId)
      await page.locator(`[data-nav-key="subtab:${subtab.id}"]`).click()
      await page.evaluate((id) => WindowBridge.pr.associatePr(id, 1, ''), tabId)
      await page.getByRole('tab', { name: 'Changes', exact: true }).click()

      const rounds = []
      for (let round = 0; round < ROUNDS; round++) {
        await page.locator('[data-path="prices.ts"]').waitFor()
        rounds.push(await page.evaluate(openAndScroll, LINES / 2))
        await page.getByRole('button', { name: 'Back to file list' }).click()
      }
      const middle = (name) => `${median(rounds.map((times) => times[name])).toFixed(0)} ms`
      return [
        [`Diff of ${LINES} lines: click to painted, with colours`, middle('painted'), '300 ms'],
        ['… the first time', `${rounds[0].painted.toFixed(0)} ms`, '300 ms'],
        ['… then at once to its last line, with colours', middle('end')],
      ]
    }),
  )
}

function sourceWith(word) {
  const line = (index) =>
    `export const price${index} = format(${word}Of(items[${index}], 'EUR'), { digits: 2 }) // ${word}\n`
  return Array.from({ length: LINES / 2 }, (_, index) => line(index)).join('')
}

/** Runs in the page. */
async function openAndScroll(lastLine) {
  async function timeUntilPainted(act, selector) {
    const start = performance.now()
    do {
      act()
      await new Promise(requestAnimationFrame)
    } while (!document.querySelector(selector))
    // The next task runs after the frame.
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  }
  const scroller = () => document.querySelector('[aria-label^="Diff of"]')
  const open = () => document.querySelector(':not([inert]) > ul [data-path="prices.ts"]')?.click()
  return {
    painted: await timeUntilPainted(open, '[data-type=removed] .hljs-keyword'),
    end: await timeUntilPainted(() => scroller().scrollTo(0, 1e9), `[data-new="${lastLine}"] + code .hljs-keyword`),
  }
}
