/*
 * Supplies the bridge members that need more than passing a call or push through. Some are plain
 * values read from the page's start data, some reshape what goes over the connection, and two
 * follow the start of the main process. What is done often depends on bootSkeleton, which marks
 * the launch window. Building the members already registers listeners and may block on askNow.
 */
import type { SessionMessage, SessionMessageBatch } from '@shared/agent-sessions'
import type { PrStepProgress } from '@shared/pull-requests'
import type { BootSnapshot, PendingDirectory } from '@shared/startup'
import type { PtySpawnRequest } from '@shared/terminals'
import type { BootProgress } from '@shared/window-bridge/groups/startup'
import type { Command, PageSide, Subscribe, Subscription } from '@shared/window-bridge/member'
import type { BridgeMember, BridgeTable } from '@shared/window-bridge/members'
import { createBootProgressStore } from './boot-progress'
import type { Connection } from './connection'

/** Written into the page by whoever serves it. */
export interface PageStart {
  colorScheme: string
  bootSkeleton: boolean
  platform: string
  defaultShell: string
  systemFrame: boolean
  nativeMenu?: boolean
}

export interface SpecialMemberNeeds {
  start: PageStart
  connection: Connection
  /** Blocks the page until the main process has answered; null when it cannot. */
  askNow(member: BridgeMember): unknown
  /** The element that holds the boot skeleton. */
  page: Document
}

/** The page's type of a member that needs no code of its own. */
type PlainSide<M> = M extends { kind: 'request' }
  ? PageSide<M>
  : M extends Command<infer Args, unknown>
    ? (...args: Args) => void
    : M extends Subscription<infer Args, unknown>
      ? Subscribe<Args>
      : unknown

/**
 * Keeps just the members whose plain type does not fit the bridge's own type. The compiler thus
 * demands code for these in createSpecialMembers and reports one that is left out.
 */
type SpecialMembers = {
  [K in BridgeMember as PlainSide<BridgeTable[K]> extends PageSide<BridgeTable[K]> ? never : K]: PageSide<
    BridgeTable[K]
  >
}

export function createSpecialMembers(needs: SpecialMemberNeeds): SpecialMembers {
  const { start, connection, askNow } = needs
  const { bootSkeleton } = start

  return {
    onConnectionChange: connection.onChange,
    shell: start.defaultShell,
    platform: start.platform,
    colorScheme: start.colorScheme,
    'menu.isNative': start.nativeMenu ?? false,
    'windowControls.systemFrame': start.systemFrame,

    'startup.isBootWindow': bootSkeleton,
    'startup.bootProgress': followBoot(needs),
    'startup.getBootSnapshot': keepBootSnapshot(needs),
    'startup.pendingDirectory': bootSkeleton ? null : (askNow('startup.pendingDirectory') as PendingDirectory | null),

    'terminal.spawn': (request: PtySpawnRequest | string, cwd?: string) => {
      // Both ways to call it end in one request object: a tab id "t1" with the cwd "/tmp" is sent
      // as { tabId: "t1", cwd: "/tmp" }.
      const args = [typeof request === 'string' ? { tabId: request, cwd } : request]
      connection.tell({ kind: 'command', member: 'terminal.spawn', args })
    },

    'pr.onStepProgress': (tabId, callback) =>
      connection.listen('pr.onStepProgress', (progress: PrStepProgress) => {
        // The connection hands over the progress of any tab, so each listener picks out its own.
        if (progress.tabId === tabId) callback(progress)
      }),

    'sdk.onMessage': (callback) =>
      connection.listen('sdk.onMessage', (record: SessionMessage | SessionMessageBatch) => {
        if (!('messages' in record)) return callback(record)
        // Splits a batch into single messages. Each gets the fields of the batch, and a field of
        // its own wins over a shared one of the same name.
        const { messages, ...shared } = record
        for (const single of messages) callback({ ...shared, ...single })
      }),
    'sdk.onReplayBatch': (callback) =>
      connection.listen('sdk.onMessage', (record: SessionMessage | SessionMessageBatch) => {
        // Listens to the same pushes as sdk.onMessage, so a replayed batch arrives here whole and
        // there message by message.
        if ('messages' in record && record.isReplay) callback(record)
      }),
  }
}

/**
 * Only the launch window gives the store a page to paint; elsewhere it just collects events for
 * listeners and replay.
 */
function followBoot({ start, connection, page }: SpecialMemberNeeds): BootProgress {
  const store = createBootProgressStore(start.bootSkeleton ? page : undefined)
  // handleEvent can be passed on without its store because it does not use "this".
  connection.listen('startup.bootProgress', store.handleEvent)
  // The main process keeps its events until the launch window asks for them.
  if (start.bootSkeleton) connection.tell({ kind: 'subscribe', member: 'startup.bootProgress' })
  return store
}

/** The launch window never asks: there the snapshot comes by itself once the start has ended. */
function keepBootSnapshot({ start, connection, askNow }: SpecialMemberNeeds): () => BootSnapshot | null {
  let snapshot: BootSnapshot | null = null
  connection.listen('startup.onBootSnapshot', (pushed: BootSnapshot) => {
    snapshot = pushed
  })
  return () => {
    // Asks only while there is no snapshot. An answer of null is not kept, so the next call asks,
    // and blocks, again; a snapshot that has been pushed saves the question.
    if (!start.bootSkeleton) snapshot ??= askNow('startup.getBootSnapshot') as BootSnapshot | null
    return snapshot
  }
}
