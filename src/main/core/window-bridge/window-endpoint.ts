import type { ShellWindow } from '@main/desktop/shell'
import type { BridgeMember, BridgeTable } from '@shared/window-bridge/members'

type MembersOf<Kind> = { [K in BridgeMember]: BridgeTable[K] extends Kind ? K : never }[BridgeMember]
type Types<M> = M extends { types?: infer T } ? NonNullable<T> : never
type Args<M> = Types<M> extends [infer A extends unknown[], ...unknown[]] ? A : never
type Result<M> = Types<M> extends [unknown[], infer R] ? R : Types<M> extends [infer R] ? R : never

type RequestMember = MembersOf<{ kind: 'request' }>
export type CommandMember = MembersOf<{ kind: 'command' }>
type PushMember = MembersOf<{ kind: 'subscription' }>
type SyncMember = MembersOf<{ kind: 'sync' }>

/** The main process's end of the window bridge: where answers to pages are registered and messages are pushed. */
export interface WindowEndpoint {
  /** Answers a request. A thrown error reaches the page with its message unchanged. */
  handle<M extends RequestMember>(
    member: M,
    answer: (
      window: ShellWindow,
      ...args: Args<BridgeTable[M]>
    ) => Result<BridgeTable[M]> | Promise<Result<BridgeTable[M]>>,
  ): void
  on<M extends CommandMember>(member: M, carryOut: (window: ShellWindow, ...args: Args<BridgeTable[M]>) => void): void
  handleSync<M extends SyncMember>(member: M, answer: (window: ShellWindow) => Result<BridgeTable[M]>): void

  /** Sends to one window; nothing happens when it is gone. */
  push<M extends PushMember>(window: ShellWindow, member: M, ...args: Args<BridgeTable[M]>): void
  /** Sends to every open window, or for a registered subscription to those that asked for it. */
  broadcast<M extends PushMember>(member: M, ...args: Args<BridgeTable[M]>): void
  /** Runs for every page that has registered for the pushes of `member`, and whenever one does. */
  onSubscribed(member: PushMember, listener: (window: ShellWindow) => void): void

  /**
   * Until this is called, requests and commands without an answer wait for one. Afterwards such requests fail.
   */
  settle(): void
  /** Resolves when `settle` is called. */
  readonly settled: Promise<void>
  /** The members of the table that nothing answers. */
  unanswered(): BridgeMember[]
}
