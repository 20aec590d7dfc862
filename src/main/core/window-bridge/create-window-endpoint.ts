/*
 * Connects the pages' messages to handlers in the main process and carries answers and pushes
 * back. An incoming frame is decoded and checked against the member table, then either changes the
 * subscriptions or is carried out as a call. Calls that come before their handler are queued, and
 * each registration tries the queue again. Settling ends the queueing: what is still unanswered
 * then fails or is dropped. Synchronous requests take a path of their own and are never queued.
 */
import { logger } from '@main/core/logging/logger'
import type { PageMessages, ShellWindow } from '@main/desktop/shell'
import { codedMessageOf } from '@shared/error-message'
import { type BridgeMember, bridgeMembers } from '@shared/window-bridge/members'
import { type BridgeMessage, decode, encode } from '@shared/window-bridge/wire'
import type { CommandMember, WindowEndpoint } from './window-endpoint'

type Call = Extract<BridgeMessage, { member: string; args: unknown[] }>
/**
 * Handlers of different types share one map, so their argument types are given up here; the
 * signatures of `WindowEndpoint` check them at registration.
 */
type Answer = (window: ShellWindow, ...args: unknown[]) => unknown

/** Pages may report these; nothing here needs them. */
const IGNORED_COMMANDS: CommandMember[] = ['board.pushSummary', 'board.pushTabState']

interface WindowEndpointNeeds {
  messages: PageMessages
  windows(): ShellWindow[]
}

export function createWindowEndpoint({ messages, windows }: WindowEndpointNeeds): WindowEndpoint {
  /** The handlers of requests, commands and synchronous requests, by member name. */
  const answers = new Map<string, Answer>(IGNORED_COMMANDS.map((member) => [member, () => {}]))
  const subscribers = new Map<string, Set<ShellWindow>>()
  // Windows that already have a `closed` listener, so that several subscriptions do not add
  // several.
  const watchedWindows = new WeakSet<ShellWindow>()
  const subscriptionListeners = new Map<string, ((window: ShellWindow) => void)[]>()

  /** Calls that arrived before the member's answer was registered, oldest first. */
  let waiting: { window: ShellWindow; call: Call }[] = []
  let isSettled = false
  let settle = () => {}
  // The promise runs this function at once, so `settle` is the real resolver before the endpoint
  // is returned.
  const settled = new Promise<void>((resolve) => {
    settle = resolve
  })

  const register = (member: string, answer: Answer) => {
    answers.set(member, answer)
    // Answers that are registered together get their calls in the order in which the page sent them.
    queueMicrotask(takeUpWaiting)
  }

  // The queue is emptied before the loop because `receive` puts calls that still lack an answer
  // back into it. Looping over the same array would then never end. Calls put back keep their
  // order.
  const takeUpWaiting = () => {
    const calls = waiting
    waiting = []
    for (const { window, call } of calls) receive(window, call)
  }

  const send = (window: ShellWindow, message: BridgeMessage) => {
    if (!window.destroyed) messages.send(window.id, encode(message))
  }

  const receive = (window: ShellWindow, call: Call) => {
    const answer = answers.get(call.member)
    if (answer) {
      void carryOut(window, call, answer)
    } else if (!isSettled) {
      waiting.push({ window, call })
    } else if (call.kind === 'request') {
      // Only a request has a page waiting for a reply; a command without an answer is dropped
      // silently.
      const message = `${call.member} is not available because Ivra did not start completely.`
      send(window, { kind: 'failure', id: call.id, message })
    }
  }

  // Not awaited by `receive`, so a slow handler does not hold up later calls, and answers may
  // leave in another order than their requests came.
  const carryOut = async (window: ShellWindow, call: Call, answer: Answer) => {
    // The window may have gone while the call was queued.
    if (window.destroyed) return
    try {
      // Sending stays inside the `try`, so a result that cannot be encoded also reaches the page
      // as a failure.
      const value = await answer(window, ...call.args)
      if (call.kind === 'request') send(window, { kind: 'answer', id: call.id, value })
    } catch (error) {
      // Pages recognise some failures by how the text begins, so nothing may stand in front of it.
      const message = codedMessageOf(error)
      if (call.kind === 'request') send(window, { kind: 'failure', id: call.id, message })
      else logger.error('bridge', call.member, `${call.member} failed: ${message}`, error)
    }
  }

  // Subscribing twice keeps one entry in the set but runs the listeners again.
  const subscribe = (window: ShellWindow, member: string) => {
    subscribers.set(member, (subscribers.get(member) ?? new Set()).add(window))
    if (!watchedWindows.has(window)) {
      watchedWindows.add(window)
      window.on('closed', () => {
        for (const pages of subscribers.values()) pages.delete(window)
      })
    }
    for (const listener of subscriptionListeners.get(member) ?? []) listener(window)
  }

  messages.onMessage((window, frame) => {
    const message = decode(frame)
    const refusal = message ? refusalOf(message) : 'It is no message of the window bridge.'
    if (!message || refusal) {
      logger.warn('bridge', 'message', `Refused a message of window ${window.id}: ${refusal}`)
      // Only a request has an id under which the page can be told; other refused messages are just
      // logged.
      if (message?.kind === 'request') send(window, { kind: 'failure', id: message.id, message: String(refusal) })
    } else if (message.kind === 'request' || message.kind === 'command') {
      receive(window, message)
    } else if (message.kind === 'subscribe') {
      subscribe(window, message.member)
    } else if (message.kind === 'unsubscribe') {
      subscribers.get(message.member)?.delete(window)
    }
  })

  messages.onSyncRequest((window, request) => {
    try {
      const member = JSON.parse(request)
      // Without a handler the page gets `null` at once.
      const answer = kindOf(member) === 'sync' ? answers.get(member) : undefined
      return JSON.stringify(answer?.(window) ?? null)
    } catch (error) {
      logger.error('bridge', 'sync', 'A synchronous request failed', error)
      return 'null'
    }
  })

  const pushTo = (targets: Iterable<ShellWindow>, member: string, args: unknown[]) => {
    // Encoding happens once for all targets, and not at all when none is open.
    const open = [...targets].filter(({ destroyed }) => !destroyed)
    if (open.length === 0) return
    try {
      const frame = encode({ kind: 'push', member, args })
      for (const { id } of open) messages.send(id, frame)
    } catch (error) {
      logger.error('bridge', member, `Could not send ${member}`, error)
    }
  }

  return {
    handle: (member, answer) => register(member, answer as Answer),
    on: (member, answer) => register(member, answer as Answer),
    // Skips `register`, since no synchronous request can be waiting.
    handleSync: (member, answer) => void answers.set(member, answer as Answer),

    push: (window, member, ...args) => pushTo([window], member, args),
    broadcast: (member, ...args) =>
      pushTo(bridgeMembers[member].registered ? (subscribers.get(member) ?? []) : windows(), member, args),
    // Pages that subscribed before the listener was added are reported to it straight away.
    onSubscribed(member, listener) {
      subscriptionListeners.set(member, [...(subscriptionListeners.get(member) ?? []), listener])
      for (const window of subscribers.get(member) ?? []) listener(window)
    },

    settled,
    settle() {
      // Must come before the queue is taken up, or unanswered calls would be queued again instead
      // of failing.
      isSettled = true
      takeUpWaiting()
      // This is the promise's resolver from above, not a call of this method.
      settle()
    },
    unanswered: () =>
      (Object.keys(bridgeMembers) as BridgeMember[]).filter(
        (member) => ['request', 'command', 'sync'].includes(bridgeMembers[member].kind) && !answers.has(member),
      ),
  }
}

/** Why a page may not send this message. */
function refusalOf(message: BridgeMessage): string | undefined {
  if (!('member' in message)) return `Pages send no message of the kind "${message.kind}".`
  // A push has a member too, but goes only from here to pages, so it is refused below.
  const { kind, member } = message
  const isRight =
    kind === 'subscribe' || kind === 'unsubscribe'
      ? Object.hasOwn(bridgeMembers, member) && isRegisteredSubscription(member as BridgeMember)
      : kind !== 'push' && kindOf(member) === kind
  return isRight ? undefined : `The window bridge has no ${kind} "${member}".`
}

function isRegisteredSubscription(member: BridgeMember): boolean {
  const entry = bridgeMembers[member]
  return entry.kind === 'subscription' && entry.registered
}

/**
 * Checking own properties keeps inherited names such as `toString` from passing as members.
 */
function kindOf(member: string): string | undefined {
  return Object.hasOwn(bridgeMembers, member) ? bridgeMembers[member as BridgeMember].kind : undefined
}
