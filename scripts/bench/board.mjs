import { setTimeout as sleep } from 'node:timers/promises'
import { withAgent } from './agent.mjs'
import { measureMemory } from './page-memory.mjs'
import { withProgram } from './program.mjs'

const ROUNDS = 5
const STATUSES = ['To Do', 'To Do', 'In Progress', 'AI Review', 'In Review']

/** The board with many issues of the local tracker. Other programs only add to the times. */
export function measure(folder) {
  return withProgram(folder, (program) =>
    withAgent(program, folder, async ({ projectId, callTool }) => {
      await program.start.context().addInitScript(noteFirstCards)
      const rows = []
      let created = 0
      for (const { count, aims } of [
        { count: 1000, aims: ['300 ms', '32 ms', '250 MB', '300 ms'] },
        { count: 5000, aims: [] },
      ]) {
        while (created < count) await callTool('create_issue', newIssue(++created))
        const rounds = []
        for (let round = 0; round < ROUNDS; round++) rounds.push(await measureBoard(program, projectId, callTool))
        const best = (name) => Math.min(...rounds.map((figures) => figures[name])).toFixed(0)
        rows.push(
          [`Board of ${count} issues: data to painted cards`, `${best('cards')} ms`, aims[0]],
          ['… longest frame while a card is dragged', `${best('frame')} ms`, aims[1]],
          ['… memory of the page', `${best('memory')} MB`, aims[2]],
          ["… an agent's change to its card", `${best('change')} ms`, aims[3]],
        )
      }
      return rows
    }),
  )
}

function newIssue(number) {
  const title = `Issue ${number} ${'about something that takes a few words to say '.repeat(2).slice(0, 10 + (number % 80))}`
  return { title, body: 'What there is to do, and why.\n'.repeat(10), status: STATUSES[number % STATUSES.length] }
}

async function measureBoard({ openProject }, projectId, callTool) {
  const page = await openProject(projectId)
  const cards = await (await page.waitForFunction(() => globalThis.cardsAfterData)).jsonValue()
  const frame = await dragCard(page)
  const memory = await measureMemory(page)
  const change = await changeCard(page, callTool)
  await Promise.all([
    page.waitForEvent('close'),
    page.evaluate(() => WindowBridge.confirmCloseWindow()).catch(() => {}),
  ])
  return { cards, frame, memory, change }
}

/** Runs in every page before its own code, and leaves the time from the board's arrival to its first painted cards. */
function noteFirstCards() {
  // The board is by far the largest message.
  let largest = 0
  let arrived = 0
  const Original = WebSocket
  globalThis.WebSocket = class extends Original {
    constructor(...args) {
      super(...args)
      this.addEventListener('message', ({ data }) => {
        const size = data.byteLength ?? data.length
        if (size < largest) return
        largest = size
        arrived = performance.now()
      })
    }
  }
  const observer = new MutationObserver(() => {
    // A window opens on New Task; the board must be in sight when its first cards are drawn.
    document.querySelector('[data-nav-key=board]:not([aria-current])')?.click()
    if (!document.querySelector('main [data-card]')) return
    observer.disconnect()
    requestAnimationFrame(() => {
      // The next message is handled after the frame.
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => {
        globalThis.cardsAfterData = performance.now() - arrived
      }
      port2.postMessage('')
    })
  })
  observer.observe(document, { childList: true, subtree: true })
}

/** Leads a card through its column, to another one and back, and gives the longest time between two frames. */
async function dragCard(page) {
  const column = page.getByRole('region', { name: 'To Do' })
  const card = await column.locator('[data-card]').first().boundingBox()
  const other = await page.getByRole('region', { name: 'Done' }).boundingBox()
  const start = { x: card.x + 40, y: card.y + 20 }
  const points = [
    { x: start.x, y: start.y + 400 },
    { x: other.x + 40, y: start.y + 100 },
    { x: start.x, y: start.y + 200 },
  ]

  await page.evaluate(() => {
    globalThis.longestFrame = 0
    const follow = (last) => (now) => {
      globalThis.longestFrame = Math.max(globalThis.longestFrame, now - last)
      requestAnimationFrame(follow(now))
    }
    requestAnimationFrame((now) => requestAnimationFrame(follow(now)))
  })
  await page.mouse.move(start.x, start.y)
  await page.mouse.down()
  let from = start
  for (const to of points) {
    for (let step = 1; step <= 40; step++) {
      await page.mouse.move(from.x + ((to.x - from.x) * step) / 40, from.y + ((to.y - from.y) * step) / 40)
      await sleep(8) // As often as a mouse tells.
    }
    from = to
  }
  await page.locator('[data-lifted]').waitFor({ state: 'attached', timeout: 1000 })
  await page.mouse.up()
  await sleep(500)
  return page.evaluate(() => globalThis.longestFrame)
}

/** The time from an agent's answer until the issue's card shows the title that the agent has set. */
async function changeCard(page, callTool) {
  const card = page.locator('main [data-card]').first()
  const [, number] = /#(\d+)/.exec(await card.innerText())
  const title = `Changed at ${Date.now()}`
  await callTool('edit_issue', { issue_number: Number(number), title })
  const answered = performance.now()
  await page.getByRole('main').getByText(title).waitFor()
  return performance.now() - answered
}
