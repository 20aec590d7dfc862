import { ServiceRegistry } from '@main/core/calls/service-registry'
import { createWindowEndpoint } from '@main/core/window-bridge/create-window-endpoint'
import { setupIpcRouter } from '@main/core/window-bridge/rpc-router'
import type { PageMessages, ShellWindow } from '@main/desktop/shell'
import { createConnection, type OpenLine } from '@ui/window-bridge/connection'
import { createWindowBridge } from '@ui/window-bridge/window-bridge'
import { beforeEach, expect, it, vi } from 'vitest'

type Frame = string | Uint8Array<ArrayBuffer>
type LineEvents = Parameters<OpenLine>[0]

/** The main process's end, and pages that reach it through memory in place of sockets. */
function createBothEnds() {
  const windows: ShellWindow[] = []
  const lines = new Map<number, LineEvents>()
  let receive: (window: ShellWindow, frame: Frame) => void
  let answerNow: (window: ShellWindow, request: string) => string
  const messages: PageMessages = {
    send: (pageId, frame) => void lines.get(pageId)?.received(frame),
    onMessage(listener) {
      receive = listener
    },
    onSyncRequest(listener) {
      answerNow = listener
    },
  }
  const endpoint = createWindowEndpoint({ messages, windows: () => windows.filter(({ destroyed }) => !destroyed) })

  const openPage = ({ bootSkeleton = false } = {}) => {
    const onClosed: (() => void)[] = []
    const window = {
      id: windows.length + 1,
      destroyed: false,
      on: (_notice: string, listener: () => void) => onClosed.push(listener),
    }
    const shellWindow = window as unknown as ShellWindow
    windows.push(shellWindow)

    const connection = createConnection((events) => {
      lines.set(window.id, events)
      events.opened((frame) => queueMicrotask(() => receive(shellWindow, frame)))
    })
    const bridge = createWindowBridge({
      start: { colorScheme: 'dark', platform: 'linux', defaultShell: '/bin/sh', systemFrame: true, bootSkeleton },
      connection,
      askNow: (member) => JSON.parse(answerNow(shellWindow, JSON.stringify(member))),
      page: { querySelector: () => null, getElementById: () => null } as unknown as Document,
    })
    return {
      window: shellWindow,
      bridge,
      sendRaw: (frame: Frame) => receive(shellWindow, frame),
      loseLine: () => lines.get(window.id)?.closed(),
      close() {
        window.destroyed = true
        for (const listener of onClosed) listener()
      },
    }
  }
  return { endpoint, openPage }
}

const arrived = () => new Promise((resolve) => setTimeout(resolve))

let endpoint: ReturnType<typeof createBothEnds>['endpoint']
let openPage: ReturnType<typeof createBothEnds>['openPage']
beforeEach(() => {
  ;({ endpoint, openPage } = createBothEnds())
})

it('a request gives the result, or fails with the bare message', async () => {
  const { bridge } = openPage()
  endpoint.handle('readFile', async (_window, path) => {
    if (path === 'missing') throw new Error('__ISSUE_NOT_FOUND__:7:gone')
    return `text of ${path}`
  })

  expect(await bridge.readFile('a')).toBe('text of a')
  await expect(bridge.readFile('missing')).rejects.toThrow(/^__ISSUE_NOT_FOUND__:7:gone$/)
})

it('queues calls until their handler is registered, and then rejects or drops those without one', async () => {
  const { bridge } = openPage()
  const carriedOut: unknown[] = []
  bridge.terminal.resize('tab', 80, 24)
  bridge.terminal.spawn('tab', '/project')
  const config = bridge.startup.getConfig()
  const branches = bridge.git.getDiffStats('/project')
  bridge.menu.execute('file.quit')
  await arrived()

  endpoint.on('terminal.spawn', (_window, request) => carriedOut.push(request))
  endpoint.on('terminal.resize', (_window, ...size) => carriedOut.push(size))
  endpoint.handle('startup.getConfig', () => ({ primaryRepoId: 'first' }))
  expect(await config).toEqual({ primaryRepoId: 'first' })
  expect(carriedOut).toEqual([['tab', 80, 24], { tabId: 'tab', cwd: '/project' }])

  endpoint.settle()
  await expect(branches).rejects.toThrow('git.getDiffStats is not available because Ivra did not start completely.')
  await expect(bridge.git.checkWorktree('/project')).rejects.toThrow('git.checkWorktree is not available')
  endpoint.on('menu.execute', () => carriedOut.push('too late'))
  await arrived()
  expect(carriedOut).toHaveLength(2)
  expect(endpoint.unanswered()).toContain('git.checkWorktree')
  expect(endpoint.unanswered()).not.toContain('menu.execute')
})

it('holds structured calls back until the start has ended, except error reports', async () => {
  const { bridge } = openPage()
  const registry = new ServiceRegistry()
  registry.handleBytes = async (_type, method, bytes) => new TextEncoder().encode(`${method} ${bytes.length}`)
  setupIpcRouter(endpoint, registry)
  const invoke = async (service: string, method: string, bytes = new Uint8Array(2)) =>
    new TextDecoder().decode(await bridge.rpc.invoke(`havrindel.v1.${service}`, method, bytes))
  const answered = vi.fn()
  const settings = invoke('SettingsService', 'getSettings')
  void settings.then(answered)

  expect(await invoke('ErrorService', 'logError')).toBe('logError 2')
  expect(answered).not.toHaveBeenCalled()
  await expect(invoke('ErrorService', 'logError', new Uint8Array(64 * 1024 * 1024 + 1))).rejects.toThrow(
    /^RPC request too large: Payload size 67108865 exceeds maximum 67108864 bytes$/,
  )

  endpoint.settle()
  expect(await settings).toBe('getSettings 2')
})

it('a registered subscription reaches the pages that listen, each of their listeners, and no closed window', async () => {
  const [first, second, deaf] = [openPage(), openPage(), openPage()]
  const calls: string[] = []
  const listen = (page: typeof first, name: string) =>
    page.bridge.subscribeConsole(({ message }) => calls.push(name + message))
  const stopA = listen(first, 'a')
  listen(first, 'b')
  listen(second, 'c')
  const registered: number[] = []
  await arrived()
  endpoint.onSubscribed('subscribeConsole', ({ id }) => registered.push(id))
  expect(registered).toEqual([first.window.id, second.window.id])

  const log = (message: string) =>
    endpoint.broadcast('subscribeConsole', { timestamp: '', level: 'info', category: '', subcategory: '', message })
  log('1')
  stopA()
  stopA()
  second.close()
  await arrived()
  log('2')
  expect(calls).toEqual(['a1', 'b1', 'c1', 'b2'])

  const visible = vi.fn()
  deaf.bridge.onToggleDebugPanel(visible)
  endpoint.broadcast('onToggleDebugPanel', true)
  endpoint.push(first.window, 'onToggleDebugPanel', false)
  expect(visible.mock.calls).toEqual([[true]])
})

it('steps of another tab are not passed on, and a batch gives single messages and replays', () => {
  const { bridge, window } = openPage()
  const [onStep, onMessage, onReplay] = [vi.fn(), vi.fn(), vi.fn()]
  bridge.pr.onStepProgress('mine', onStep)
  bridge.sdk.onMessage(onMessage)
  bridge.sdk.onReplayBatch(onReplay)

  endpoint.push(window, 'pr.onStepProgress', { tabId: 'other', step: 'push', status: 'done' })
  endpoint.push(window, 'pr.onStepProgress', { tabId: 'mine', step: 'stage', status: 'done' })
  expect(onStep.mock.calls).toEqual([[{ tabId: 'mine', step: 'stage', status: 'done' }]])

  const messages = ['user', 'assistant'].map((type) => ({ tabId: 'mine', message: { type } }))
  endpoint.push(window, 'sdk.onMessage', { tabId: 'mine', message: { type: 'system' } })
  endpoint.push(window, 'sdk.onMessage', { tabId: 'mine', messages })
  endpoint.push(window, 'sdk.onMessage', { tabId: 'mine', messages, isReplay: true })
  expect(onMessage.mock.calls.flat()).toEqual([
    { tabId: 'mine', message: { type: 'system' } },
    ...messages,
    ...messages.map((message) => ({ ...message, isReplay: true })),
  ])
  expect(onReplay.mock.calls).toEqual([[{ tabId: 'mine', messages, isReplay: true }]])
})

it('the launch window gets the events of the start, and asks for nothing', async () => {
  const asked = vi.fn(() => ({ capabilityLevel: 4, primaryRepoId: null }))
  const launch = openPage({ bootSkeleton: true })
  await arrived()
  endpoint.onSubscribed('startup.bootProgress', (window) =>
    endpoint.push(window, 'startup.bootProgress', { type: 'stage-complete', stageKey: 'database' }),
  )
  endpoint.handleSync('startup.getBootSnapshot', asked)

  const { startup } = launch.bridge
  expect(startup.bootProgress.replay()).toEqual([{ type: 'stage-complete', stageKey: 'database' }])
  expect([startup.isBootWindow, startup.getBootSnapshot(), startup.pendingDirectory]).toEqual([true, null, null])
  endpoint.broadcast('startup.onBootSnapshot', { capabilityLevel: 5, primaryRepoId: 'first' })
  expect(startup.getBootSnapshot()).toEqual({ capabilityLevel: 5, primaryRepoId: 'first' })
  expect(asked).not.toHaveBeenCalled()
})

it('another window asks for the start-up values when it loads, and gets null before the main process has them', () => {
  const early = openPage().bridge.startup
  expect([early.pendingDirectory, early.getBootSnapshot()]).toEqual([null, null])

  endpoint.handleSync('startup.pendingDirectory', () => ({ directoryPath: '/project' }))
  endpoint.handleSync('startup.getBootSnapshot', () => ({ capabilityLevel: 4, primaryRepoId: null }))
  expect(early.getBootSnapshot()).toEqual({ capabilityLevel: 4, primaryRepoId: null })
  expect(openPage().bridge.startup.pendingDirectory).toEqual({ directoryPath: '/project' })
})

it('when the connection is lost, open requests fail at once, and later ones wait for the next connection', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const page = openPage()
  endpoint.handle('getLogPath', () => '/logs')
  const open = page.bridge.menu.getTemplate()
  await Promise.resolve()

  page.loseLine()
  await expect(open).rejects.toThrow('The connection to Ivra was interrupted. Please try again.')
  const later = page.bridge.getLogPath()
  vi.runAllTimers()
  vi.useRealTimers()
  expect(await later).toBe('/logs')
})

it('refuses what is no message, unknown members and members of another kind', async () => {
  const page = openPage()
  endpoint.handle('getLogPath', () => '/logs')
  endpoint.on('confirmQuit', () => {
    throw new Error('Not now')
  })
  endpoint.settle()
  for (const message of [
    'nonsense',
    new Uint8Array([1]),
    '{"kind":"request","id":1,"member":"toString","args":[]}',
    '{"kind":"request","id":1,"member":"onTabClose","args":[]}',
    '{"kind":"command","member":"constructor","args":[]}',
    '{"kind":"push","member":"onTabClose","args":[]}',
    '{"kind":"answer","id":1}',
    '{"kind":"subscribe","member":"__proto__"}',
    '{"kind":"subscribe","member":"getLogPath"}',
    '{"kind":"command","member":"confirmQuit","args":[]}',
  ]) {
    page.sendRaw(message)
  }

  const unknown = page.bridge as unknown as { rpc: { invoke(...args: unknown[]): Promise<unknown> } }
  await expect(unknown.rpc.invoke(1)).rejects.toThrow('rpc.invoke is not available')
  expect(await page.bridge.getLogPath()).toBe('/logs')
})
