/*
 * Tests how a sign-in finds its way back into the program, first in the link handler alone and
 * then in the whole wiring with a real loopback server. The wired tests call `setup`, which joins
 * a fake shell, driven through `notices`, to a mocked `endpoint` where delivered callbacks can be
 * seen. `beforeEach` provides a fresh log and a port that was free a moment ago. `afterEach` calls
 * the `stop` that the shell received last, so that a server does not outlive its test.
 */
import { EventEmitter, once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { LogBuffer } from '@main/core/logging/log-buffer'
import { initLogger } from '@main/core/logging/logger'
import type { DesktopShell, ShellWindow } from '@main/desktop/shell'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { OAuthCallbackServer } from './callback-server'
import { type OAuthCallback, type OAuthCallbackError, OAuthProtocolHandler } from './protocol-handler'
import { setupOAuthCallbacks } from './setup-oauth-callbacks'

const MINUTE = 60_000

it('accepts a link once, and for ten minutes', () => {
  // The handler reads the time through a closure over this variable, so an assignment moves its
  // clock.
  let clock = 0
  const handler = new OAuthProtocolHandler(() => clock)
  const received: (OAuthCallback | OAuthCallbackError)[] = []
  handler.onCallback((callback) => received.push(callback))
  handler.onError((error) => received.push(error))
  const open = (state: string) => {
    handler.handleUrl(`ivra://auth/linear/callback?code=c%2F1&state=${state}`)
    // Returns what has arrived and empties the list, so each call shows the outcome of its own
    // link only.
    return received.splice(0)
  }
  const unknownState = expect.objectContaining({ type: 'invalid_state' })

  const state = handler.generateState()
  const late = handler.generateState()
  expect(state).toMatch(/^[0-9a-f]{64}$/)
  // An age of exactly 600,000 ms is still in time, since only a greater one expires. `late`, also
  // made at 0, is one millisecond too old below.
  clock = 10 * MINUTE
  expect(open(state)).toEqual([{ provider: 'linear', code: 'c/1', state }])
  expect(open(state)).toEqual([unknownState])
  clock += 1
  expect(open(late)).toEqual([unknownState])
})

it.each([
  ['no link', 'invalid_url', 'Failed to parse URL: no link'],
  ['https://auth/jira/callback', 'invalid_url', 'Unexpected protocol: https:'],
  ['ivra://login/jira/callback', 'invalid_url', 'Unexpected host: login (expected "auth")'],
  ['ivra://auth/callback', 'invalid_url', 'Unexpected path: /callback (expected /{provider}/callback)'],
  ['ivra://auth/a/b/callback', 'invalid_url', 'Unexpected path: /a/b/callback (expected /{provider}/callback)'],
  ['ivra://auth/jira/callback/?state=s', 'missing_params', 'Missing required parameters: code'],
  ['ivra://auth/jira/callback?code=', 'missing_params', 'Missing required parameters: code, state'],
])('refuses %s', (url, type, message) => {
  // Parsing does not look at the issued states, so a bare handler will do. The sixth link passes
  // the path check despite its trailing slash, because empty segments are dropped, and fails only
  // for its code.
  expect(new OAuthProtocolHandler(Date.now).parseCallbackUrl(url)).toEqual({ type, message })
})

let log: LogBuffer
let notices: EventEmitter
let port: number
let stop: () => void
const endpoint = { broadcast: vi.fn() }
const showStartupWindow = vi.fn()

beforeEach(async () => {
  log = new LogBuffer({ log() {} })
  initLogger(log)
  notices = new EventEmitter()
  // Gives `afterEach` something to call after a test that made no shell.
  stop = () => {}
  vi.resetAllMocks()
  // Port 0 lets the system choose a free one. The probe has to be closed completely before a test
  // can bind the same number.
  const probe = await listen(0)
  port = (probe.address() as AddressInfo).port
  await new Promise((resolve) => probe.close(resolve))
})
afterEach(() => {
  stop()
  initLogger(undefined)
})

it('brings sign-ins from the loopback address to the windows, if they were begun here', async () => {
  const { generateState, oauthCallbackServer } = setup({ wantsUrlScheme: false })
  await oauthCallbackServer.start()
  // `setup` starts the server by itself too, and whichever call comes second returns without
  // waiting. The log entry is what shows that the port is open.
  await vi.waitFor(() => expect(messages()).toContainEqual(expect.stringContaining('listening')))
  const get = async (address: string) => {
    const response = await fetch(address)
    return [response.status, response.headers.get('content-type'), await response.text()]
  }
  const address = oauthCallbackServer.redirectUriFor('bitbucket-cloud')

  const state = generateState()
  const page = expect.stringContaining('Authorization complete')
  const expired = expect.stringContaining('no longer valid')
  // A state that `generateState` did not hand out gets the expired page, and the windows hear
  // nothing of it.
  expect(await get(`${address}?code=top%20secret&state=${'0'.repeat(64)}`)).toEqual([400, 'text/html', expired])
  expect(endpoint.broadcast).not.toHaveBeenCalled()
  expect(await get(`${address}?code=top%20secret&state=${state}`)).toEqual([200, 'text/html', page])
  const callback = { provider: 'bitbucket-cloud', code: 'top secret', state }
  expect(endpoint.broadcast.mock.calls).toEqual([['onOAuthCallback', callback]])

  expect(await get(`${address}?code=top%20secret&state=${state}`)).toEqual([400, 'text/html', expired])

  const refused = generateState()
  expect(await get(`${address}?error=access_denied&state=${refused}`)).toContainEqual(
    expect.stringContaining('not granted'),
  )
  expect(endpoint.broadcast.mock.lastCall?.[1]).toEqual({
    ...callback,
    code: '',
    state: refused,
    error: 'access_denied',
  })

  // Without a code or an error the request is turned down before its state is checked, so it does
  // not matter that this one is used up.
  expect(await get(`${address}?state=${state}`)).toEqual([
    400,
    'text/html',
    '<h1>Missing code or state parameter.</h1>',
  ])
  // `//` arrives as the request's address, where a URL parser would throw.
  expect(await get(`http://127.0.0.1:${port}//`)).toEqual([404, 'text/plain', 'Not found'])
  expect(JSON.stringify(log.getEntries())).not.toMatch(new RegExp(`secret|${state}`))
})

it('says at a sign-in that the port of the loopback server is taken, and opens it at the next one', async () => {
  const other = await listen(port)
  const { redirectUriFor } = setup({ wantsUrlScheme: false })
  // The start made by `setup` fails first and is only logged. `redirectUriFor` then tries again,
  // and its caller gets that second failure.
  await vi.waitFor(() => expect(messages()).toContain('failed to start'))
  await expect(redirectUriFor('linear')).rejects.toThrow(`port ${port}`)
  await new Promise((resolve) => other.close(resolve))
  // Without a query the server answers 400, which is enough to show that it is running.
  expect((await fetch(await redirectUriFor('linear'))).status).toBe(400)
})

it('falls back to the loopback server when the scheme cannot be registered', async () => {
  // This setup registers the scheme and opens no server, so nothing is lost when the next one
  // replaces `stop`.
  expect(await setup({ wantsUrlScheme: true }).redirectUriFor('linear')).toBe('ivra://auth/linear/callback')
  const { redirectUriFor } = setup({ wantsUrlScheme: true, canRegister: false })
  expect((await fetch(await redirectUriFor('linear'))).status).toBe(400)
})

it('takes links from the system and from a second start, which brings a window forward', () => {
  const focused: string[] = []
  const window = (name: string, visible: boolean, minimized = false) =>
    ({ visible, minimized, focus: () => focused.push(name) }) as unknown as ShellWindow
  // Neither visible nor minimized, so it does not count as a window to bring forward, and the
  // startup window is shown instead.
  const windows = [window('diagrams', false)]
  const { generateState } = setup({ wantsUrlScheme: true, windows })
  const link = () => `ivra://auth/jira/callback?code=c&state=${generateState()}`

  notices.emit('open-url', link())
  expect(endpoint.broadcast).toHaveBeenCalledTimes(1)
  notices.emit('second-start', ['ivra', '--flag', link()])
  expect(endpoint.broadcast).toHaveBeenCalledTimes(2)
  expect(showStartupWindow).toHaveBeenCalledTimes(1)

  windows.push(window('project', false, true), window('settings', true))
  notices.emit('second-start', ['ivra'])
  // The search skips the hidden `diagrams`, stops at the minimized `project` and does not reach
  // `settings`.
  expect(focused).toEqual(['project'])
  expect(showStartupWindow).toHaveBeenCalledTimes(1)
})

function setup({ wantsUrlScheme = false, canRegister = true, windows = [] as ShellWindow[] }) {
  const shell = {
    ready: Promise.resolve(),
    on: notices.on.bind(notices),
    onWillQuit: (listener: () => void) => {
      stop = listener
    },
    registerUrlScheme: async () => canRegister,
    // Hands out the caller's own array, so windows that a test pushes later are found as well.
    windows: () => windows,
  } as unknown as DesktopShell
  const oauthCallbackServer = new OAuthCallbackServer(port)
  const callbacks = setupOAuthCallbacks({ shell, endpoint, wantsUrlScheme, showStartupWindow, oauthCallbackServer })
  return { ...callbacks, oauthCallbackServer }
}

function messages() {
  return log.getEntries().map(({ message }) => message)
}

/**
 * Waits until the port is bound, because `address()` has no port to tell before that.
 */
async function listen(on: number): Promise<Server> {
  const server = createServer().listen(on, '127.0.0.1')
  await once(server, 'listening')
  return server
}
