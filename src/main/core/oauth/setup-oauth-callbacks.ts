import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DesktopShell } from '@main/desktop/shell'
import type { OAuthCallbackServer } from './callback-server'
import { OAUTH_URL_SCHEME, OAuthProtocolHandler } from './protocol-handler'

interface OAuthCallbacksNeeds {
  shell: Pick<DesktopShell, 'ready' | 'on' | 'onWillQuit' | 'registerUrlScheme' | 'windows'>
  endpoint: Pick<WindowEndpoint, 'broadcast'>
  /** Where the scheme is not wanted, or cannot be registered, the loopback server takes the callbacks. */
  wantsUrlScheme: boolean
  showStartupWindow(): void
  oauthCallbackServer: OAuthCallbackServer
}

export interface OAuthCallbacks {
  /** A returning link is accepted only with a state from here. */
  generateState(): string
  /** Where a provider sends the browser: the URL scheme, or else the loopback server. Fails when its port is taken. */
  redirectUriFor(provider: string): Promise<string>
}

/** Brings sign-ins that return from the user's browser to the windows, where the settings complete them. */
export function setupOAuthCallbacks(needs: OAuthCallbacksNeeds): OAuthCallbacks {
  const { shell, endpoint, oauthCallbackServer } = needs
  const protocolHandler = new OAuthProtocolHandler(Date.now)
  protocolHandler.onCallback((callback) => endpoint.broadcast('onOAuthCallback', callback))
  // Only the type is logged: the message may quote the link, which holds the authorization code.
  protocolHandler.onError(({ type }) => logger.warn('oauth', 'callback', `A sign-in link was rejected: ${type}`))

  shell.on('open-url', (url) => protocolHandler.handleUrl(url))
  shell.on('second-start', (argv) => {
    const url = protocolHandler.extractUrlFromArgv(argv)
    if (url) protocolHandler.handleUrl(url)
    const window = shell.windows().find(({ visible, minimized }) => visible || minimized)
    if (window) window.focus()
    else needs.showStartupWindow()
  })

  // Any web page can call the server, so its callbacks go through the protocol handler, which checks their state.
  oauthCallbackServer.onCallback(({ provider, ...query }) =>
    protocolHandler.handleUrl(`${schemeUriFor(provider)}?${new URLSearchParams(query)}`),
  )
  shell.onWillQuit(() => oauthCallbackServer.stop())

  async function openReturnRoute(): Promise<boolean> {
    // Until the shell is ready there is no log to report a failure to.
    await shell.ready
    if (needs.wantsUrlScheme && (await shell.registerUrlScheme(OAUTH_URL_SCHEME))) return true
    await oauthCallbackServer.start()
    return false
  }
  /** True when sign-ins return through the URL scheme, false when through the loopback server. */
  const usesUrlScheme = openReturnRoute().catch((error: unknown) => {
    logger.error('oauth', 'serverStart', 'failed to start', error)
    return false
  })
  return {
    generateState: () => protocolHandler.generateState(),
    async redirectUriFor(provider: string) {
      if (await usesUrlScheme) return schemeUriFor(provider)
      // Its port may have been taken when this program started.
      await oauthCallbackServer.start()
      return oauthCallbackServer.redirectUriFor(provider)
    },
  }
}

const schemeUriFor = (provider: string) => `${OAUTH_URL_SCHEME}://auth/${provider}/callback`
