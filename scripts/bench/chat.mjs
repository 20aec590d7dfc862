/*
 * Times the chat page under load by replacing its WebSocket, so that starting an agent is answered
 * inside the page and made-up messages can be pushed in. It opens 20 tasks, fills five of them
 * with long chats and times switching to each, then types in the last one: first in quiet, then
 * under two kinds of streams. The order matters, since the later streams stop the timers of the
 * earlier ones. Functions given to the page run there, so they share state through globalThis and
 * get the rest as arguments.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { withAgent } from './agent.mjs'
import { median } from './median.mjs'
import { withProgram } from './program.mjs'

const AGENTS = 20
const MESSAGES = 5000
const ROUNDS = 5
const ANSWER = `## What changed

The total is now rounded **once**, at the end, in \`total()\`. Invoices that were already sent stay as they are.

1. Lines are summed unrounded
2. VAT is added at the basket's rate

\`\`\`ts
export function total(lines: Line[], vat = 0.19): number {
  const net = lines.reduce((sum, { price, quantity }) => sum + price * quantity, 0)
  return roundToCents(net * (1 + vat))
}
\`\`\`

`

/** Measures how the page handles agents' output. No agent runs: their messages are fed into the page's socket. */
export function measure(folder) {
  return withProgram(folder, (program) =>
    withAgent(program, folder, async ({ projectId }) => {
      // Must come before the project is opened, as the page has to find the replaced WebSocket
      // when its own code starts.
      await program.start.context().addInitScript(replaceAgents)
      const page = await program.openProject(projectId)
      for (let agent = 0; agent < AGENTS; agent++) {
        await page.getByRole('button', { name: 'New Task' }).first().click()
        await page.getByRole('textbox', { name: 'Task' }).fill(`Task ${agent}`)
        await page.keyboard.press('Enter')
        await page.getByRole('textbox', { name: 'Message' }).waitFor()
      }
      const tabIds = await page.evaluate(() => globalThis.agentTabs)
      // The last tab stays short and serves as the place to switch away to. AGENTS must therefore
      // be greater than ROUNDS, or it would be one of the long chats.
      const [longChats, other] = [tabIds.slice(0, ROUNDS), tabIds.at(-1)]

      const first = []
      const again = []
      for (const tabId of longChats) {
        await page.evaluate(replayLongChat, { tabId, count: MESSAGES, answer: ANSWER })
        // The first pass shows the chat for the first time since its messages came, the second
        // returns to it. Both leave from the short chat, so each switch is a real one.
        for (const times of [first, again]) {
          await page.evaluate(switchTo, other)
          await sleep(500)
          times.push(await page.evaluate(switchTo, tabId))
          await sleep(1000)
        }
      }

      const idle = await longestFrameWhileTyping(page)
      await page.evaluate(startStreams, { tabIds, answer: ANSWER })
      await sleep(2000)
      const streaming = await longestFrameWhileTyping(page)
      await page.evaluate(startOpenCodeStreams, { tabIds, answer: ANSWER })
      await sleep(2000)
      const openCode = await longestFrameWhileTyping(page)
      return [
        [`Switching to a chat of ${MESSAGES} messages`, `${median(first).toFixed(0)} ms`, '100 ms'],
        ['… and back to it', `${median(again).toFixed(0)} ms`, '100 ms'],
        ['… longest frame while typing in it', `${idle.toFixed(0)} ms`],
        [`… the same while ${AGENTS} agents stream`, `${streaming.toFixed(0)} ms`, '50 ms'],
        [`… the same while ${AGENTS} OpenCode agents stream`, `${openCode.toFixed(0)} ms`, '50 ms'],
      ]
    }),
  )
}

/** Runs in the page before its own code: answers the start of an agent itself, and provides `pushMessages`. */
function replaceAgents() {
  globalThis.agentTabs = []
  globalThis.WebSocket = class extends WebSocket {
    send(frame) {
      // Calls the handler that the page has set on the socket, as if the message had come over the
      // network.
      const receive = (message) => this.onmessage({ data: JSON.stringify(message) })
      // Set anew at each send, so pushes go to the socket that sent last.
      globalThis.pushMessages = (tabId, messages, isReplay) => {
        const batch = { tabId, isReplay, messages: messages.map((message) => ({ tabId, message })) }
        receive({ kind: 'push', member: 'sdk.onMessage', args: [batch] })
      }
      globalThis.pushOpenCodeEvent = (event) =>
        receive({ kind: 'push', member: 'sdk.onOpenCodeEvent', args: [{ tabId: event.tabId, event }] })
      // A binary frame gives no member and is passed on, like any text frame that does not start
      // an agent.
      const { member, id, args } = typeof frame === 'string' ? JSON.parse(frame) : {}
      if (member !== 'sdk.spawn') return super.send(frame)
      globalThis.agentTabs.push(args[0].tabId)
      // Answers only after send has returned, as a real answer would.
      setTimeout(() => receive({ kind: 'answer', id }))
    }
  }
}

function replayLongChat({ tabId, count, answer }) {
  const messages = Array.from({ length: count }, (_, index) => {
    const uuid = `${tabId}-${index}`
    // Index 0 is a question, 1 and 2 are tool calls, 3 is a text; the pattern repeats every 30
    // messages.
    if (index % 10 === 0) return { type: 'user', uuid, message: { content: `Question ${index}` } }
    const block =
      index % 3 === 0
        ? { type: 'text', text: `${answer}Step ${index}` }
        : { type: 'tool_use', id: uuid, name: 'Bash', input: { command: `npm test -- ${index}` } }
    return { type: 'assistant', uuid, message: { content: [block] } }
  })
  // The closing "Go on" is what switchTo looks for to tell a long chat from the short one.
  globalThis.pushMessages(tabId, [...messages, { type: 'user', uuid: tabId, message: { content: 'Go on' } }], true)
}

/** From the click on a tab's row to the end of the next frame. */
async function switchTo(tabId) {
  const row = document.querySelector(`[data-testid="tab-${tabId}"]`)
  const start = performance.now()
  ;(row.querySelector('button, [role=button]') ?? row).click()
  // The callback runs before the frame is painted, and the timer set in it fires afterwards, so
  // the time includes layout.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const time = performance.now() - start
  // A hidden chat has no offsetParent, so this finds the one in sight. If there is none, isLong is
  // undefined and the check below throws for either kind of tab.
  const shown = [...document.querySelectorAll('[data-testid=chat-messages]')].find((chat) => chat.offsetParent)
  const isLong = shown?.textContent.includes('Go on')
  if (isLong !== (tabId !== globalThis.agentTabs.at(-1))) throw new Error('The chat was not drawn in that frame')
  return time
}

/** Every agent writes 1,000 characters a second, in batches as the main process sends them. */
function startStreams({ tabIds, answer }) {
  globalThis.streamTimers = []
  for (const tabId of tabIds) {
    const push = (events) =>
      globalThis.pushMessages(
        tabId,
        events.map((event) => ({ type: 'stream_event', uuid: crypto.randomUUID(), event: { index: 0, ...event } })),
      )
    let position = 0
    const delta = () => {
      // The text is doubled so that a piece starting near its end still has full length.
      const text = answer.repeat(2).substr(position % answer.length, 12)
      position += text.length
      return { type: 'content_block_delta', delta: { type: 'text_delta', text } }
    }
    push([{ type: 'content_block_start', content_block: { type: 'text', text: '' } }])
    // 8 pieces of 12 characters every 96 ms make 1,000 characters a second.
    globalThis.streamTimers.push(setInterval(() => push(Array.from({ length: 8 }, delta)), 96))
  }
}

/** Takes over from `startStreams` at the same pace. The main process joins OpenCode's deltas of 32 ms. */
function startOpenCodeStreams({ tabIds, answer }) {
  for (const timer of globalThis.streamTimers) clearInterval(timer)
  for (const tabId of tabIds) {
    const push = (event) => globalThis.pushOpenCodeEvent({ tabId, ...event })
    const ids = { sessionID: tabId, messageID: 'message' }
    // The session, message and part are announced first, because the deltas refer to them by id.
    push({ type: 'session-status', status: { type: 'busy' } })
    push({ type: 'message-updated', message: { id: 'message', sessionID: tabId, role: 'assistant' } })
    push({ type: 'part-updated', part: { ...ids, id: 'part', type: 'text', text: '' } })
    let position = 0
    setInterval(() => {
      // 32 characters every 32 ms are again 1,000 a second, but in three times as many pushes.
      const delta = answer.repeat(2).substr(position % answer.length, 32)
      position += delta.length
      push({ type: 'part-delta', ...ids, partID: 'part', field: 'text', delta })
    }, 32)
  }
}

/** The median of several rounds, since other programs only add to the times. */
async function longestFrameWhileTyping(page) {
  const rounds = []
  for (let round = 0; round < ROUNDS; round++) {
    await page.getByRole('textbox', { name: 'Message' }).fill('')
    await page.evaluate(() => {
      const watch = { longest: 0 }
      // A new object for each round ends the loop of the round before, which stops once it is no
      // longer the current watch.
      globalThis.frameWatch = watch
      const follow = (last) => (now) => {
        watch.longest = Math.max(watch.longest, now - last)
        if (globalThis.frameWatch === watch) requestAnimationFrame(follow(now))
      }
      // The outer callback only supplies the time of a first frame, so the first difference is
      // between two real frames.
      requestAnimationFrame((now) => requestAnimationFrame(follow(now)))
    })
    // 51 characters at 40 ms each keep a round going for about two seconds.
    await page.keyboard.type('Please round the total once, and add a test for it.', { delay: 40 })
    rounds.push(await page.evaluate(() => globalThis.frameWatch.longest))
  }
  return median(rounds)
}
