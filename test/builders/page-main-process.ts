import {
  create,
  type DescMethod,
  fromBinary,
  type MessageInitShape,
  type MessageShape,
  toBinary,
} from '@bufbuild/protobuf'
import type { BridgeMember, BridgeTable } from '@shared/window-bridge/members'
import { createWindowBridge } from '@ui/window-bridge/window-bridge'

type TypesOf<M> = M extends { types?: infer T } ? NonNullable<T> : never
type ArgsOf<M extends BridgeMember> = TypesOf<BridgeTable[M]> extends [infer A extends unknown[], ...unknown[]] ? A : []

const answers = new Map<string, (...args: never[]) => unknown>()
const listeners = new Map<string, Set<(...args: never[]) => void>>()
const connectionListeners = new Set<(isOpen: boolean) => void>()

/**
 * Stands in for the main process behind the page's real window bridge. Import it before any page code: stores use the
 * bridge as soon as they are loaded.
 */
export const mainProcess = {
  /** Every request and command of the page, oldest first: the member's name and its arguments. */
  sent: [] as unknown[][],

  /** Requests without an answer stay open. */
  answer<M extends BridgeMember>(member: M, answer: (...args: ArgsOf<M>) => unknown) {
    answers.set(member, answer)
  },

  /** Answers a structured call, for example `LegalService.method.getLegalDocuments`. */
  answerCall<M extends DescMethod>(
    { parent, localName, input, output }: M,
    answer: (
      request: MessageShape<M['input']>,
    ) => MessageInitShape<M['output']> | Promise<MessageInitShape<M['output']>>,
  ) {
    answers.set(`${parent.typeName}/${localName}`, async (bytes: Uint8Array) =>
      toBinary(output, create(output, await answer(fromBinary(input, bytes) as MessageShape<M['input']>))),
    )
  },

  push<M extends BridgeMember>(member: M, ...args: ArgsOf<M>) {
    for (const listener of listeners.get(member) ?? []) listener(...(args as never[]))
  },

  /** Tells the page that its connection broke, or is back. */
  setConnected(isOpen: boolean) {
    for (const listener of connectionListeners) listener(isOpen)
  },
}

const WindowBridge = createWindowBridge({
  start: { colorScheme: 'auto', bootSkeleton: false, platform: 'linux', defaultShell: '/bin/sh', systemFrame: true },
  page: document,
  askNow: (member) => answers.get(member)?.() ?? null,
  connection: {
    async request(member, args) {
      const [service, method, bytes] = args
      const isCall = member === 'rpc.invoke'
      if (!isCall) mainProcess.sent.push([member, ...args])
      const answer = answers.get(isCall ? `${service}/${method}` : member)
      if (!answer) return new Promise(() => {})
      return answer(...((isCall ? [bytes] : args) as never[]))
    },
    tell(message) {
      if (message.kind === 'command') mainProcess.sent.push([message.member, ...message.args])
    },
    listen(member, listener) {
      const all = listeners.get(member) ?? new Set()
      listeners.set(member, all.add(listener))
      return () => void all.delete(listener)
    },
    onChange(listener) {
      connectionListeners.add(listener)
      return () => void connectionListeners.delete(listener)
    },
  },
})
Object.assign(globalThis, { WindowBridge })
