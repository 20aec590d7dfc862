import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DesktopShell } from '@main/desktop/shell'
import { OAuthCallbackServer } from './callback-server'
import { OAUTH_URL_SCHEME, OAuthProtocolHandler } from './protocol-handler'

interface OAuthCallbacksNeeds {
  shell: Pick<DesktopShell, 'ready' | 'on' | 'onWillQuit' | 'registerUrlScheme' | 'windows'>
  endpoint: Pick<WindowEndpoint, 'broadcast'>
  isPackaged: boolean
  showStartupWindow(): void
  oauthCallbackServer?: OAuthCallbackServer
}

/** Brings sign-ins that return from the user's browser to the windows, where the settings complete them. */
export function setupOAuthCallbacks(needs: OAuthCallbacksNeeds) {
  const { shell, endpoint, isPackaged, oauthCallbackServer = new OAuthCallbackServer() } = needs
  const protocolHandler = new OAuthProtocolHandler()
  protocolHandler.onCallback((callback) => endpoint.broadcast('onOAuthCallback', callback))

  shell.on('open-url', (url) => protocolHandler.handleUrl(url))
  shell.on('second-start', (argv) => {
    const url = protocolHandler.extractUrlFromArgv(argv)
    if (url) protocolHandler.handleUrl(url)
    const window = shell.windows().find(({ visible, minimized }) => visible || minimized)
    if (window) window.focus()
    else needs.showStartupWindow()
  })

  if (isPackaged) shell.registerUrlScheme(OAUTH_URL_SCHEME)
  else {
    // Any web page can call the server, so its callbacks take the same road, on which their state is checked.
    oauthCallbackServer.onCallback(({ provider, code, state }) =>
      protocolHandler.handleUrl(
        `${OAUTH_URL_SCHEME}://auth/${provider}/callback?${new URLSearchParams({ code, state })}`,
      ),
    )
    // Before that the log takes no entries, and nobody would learn of a port that is taken.
    shell.ready
      .then(() => oauthCallbackServer.start())
      .catch((error: unknown) => logger.error('oauth', 'serverStart', 'failed to start', error))
    shell.onWillQuit(() => oauthCallbackServer.stop())
  }
  return { protocolHandler, oauthCallbackServer }
}
