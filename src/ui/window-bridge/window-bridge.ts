/*
 * Assembles the bridge from the table of members. A special member takes precedence; the others
 * get a function that fits their kind: a request returns a promise, a command is sent off, and the
 * rest register a listener and return a way to stop it.
 */
import type { Member } from '@shared/window-bridge/member'
import { bridgeMembers, type WindowBridge } from '@shared/window-bridge/members'
import type { Connection } from './connection'
import { createSpecialMembers, type SpecialMemberNeeds } from './special-members'

export function createWindowBridge(needs: SpecialMemberNeeds): WindowBridge {
  const special: Record<string, unknown> = createSpecialMembers(needs)
  const bridge: Record<string, unknown> = {}

  for (const [name, member] of Object.entries(bridgeMembers)) {
    const side = name in special ? special[name] : plainMember(needs.connection, name, member)
    const [first = name, second] = name.split('.')
    // "menu.isNative" becomes bridge.menu.isNative; the spread keeps the members already placed in
    // that group.
    if (second) bridge[first] = { ...(bridge[first] as object), [second]: side }
    else bridge[first] = side
  }
  return bridge as WindowBridge
}

function plainMember(connection: Connection, name: string, member: Member): unknown {
  if (member.kind === 'request') return (...args: unknown[]) => connection.request(name, args)
  if (member.kind === 'command') {
    return (...args: unknown[]) => connection.tell({ kind: 'command', member: name, args })
  }

  const isRegistered = member.kind === 'subscription' && member.registered
  // Counted per member, as this function runs once for each name.
  let listening = 0
  return (callback: () => void) => {
    const stop = connection.listen(name, callback)
    listening++
    if (isRegistered) connection.tell({ kind: 'subscribe', member: name })

    // A second stop must not count again: with two listeners it would bring the count to 0 and
    // unsubscribe the one that remains.
    let stopped = false
    return () => {
      if (stopped) return
      stopped = true
      stop()
      listening--
      // The main process counts pages, not listeners: one that stays must not lose its messages.
      if (isRegistered && listening === 0) connection.tell({ kind: 'unsubscribe', member: name })
    }
  }
}
