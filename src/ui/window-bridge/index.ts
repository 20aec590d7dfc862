/*
 * Builds the page's bridge to the main process while the module loads and then hooks up the
 * shortcuts, which need the finished bridge. Code that uses WindowBridge has to run after this
 * module.
 */
import { createConnection, webSocketLine } from './connection'
import { takeShortcuts } from './keys'
import type { PageStart } from './special-members'
import { createWindowBridge } from './window-bridge'

/**
 * Has to come before the bridge is created, because askNow reads it and can be called during that
 * creation.
 */
const address = location.origin + location.pathname

globalThis.WindowBridge = createWindowBridge({
  start: readStart(),
  connection: createConnection(webSocketLine(`${address.replace(/^http/, 'ws')}/messages`)),
  askNow,
  page: document,
})
takeShortcuts(globalThis.WindowBridge, window)

function readStart(): PageStart {
  const text = document.getElementById('page-start')?.textContent
  // Values from the page override these defaults, which also cover a missing or empty element.
  return {
    colorScheme: 'auto',
    bootSkeleton: false,
    platform: '',
    defaultShell: '',
    systemFrame: false,
    ...JSON.parse(text || '{}'),
  }
}

/** The answer is needed before the page's own code runs, which no WebSocket can give. */
function askNow(member: string): unknown {
  try {
    const request = new XMLHttpRequest()
    request.open('POST', `${address}/sync`, false)
    request.setRequestHeader('Content-Type', 'application/json')
    request.send(JSON.stringify(member))
    return request.status === 200 ? JSON.parse(request.responseText) : null
  } catch {
    return null
  }
}
