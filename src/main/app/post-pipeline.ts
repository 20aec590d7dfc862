import { create } from '@bufbuild/protobuf'
import type { McpBridgeHandle } from '@main/agent-bridge'
import { createMcpRequestHandler } from '@main/agent-bridge/handlers'
import { callsOf } from '@main/core/calls/service-registry'
import type { Teardown } from '@main/core/lifecycle/teardown'
import { createMcpLogHandler } from '@main/core/logging/mcp-log-handler'
import { applySettings } from '@main/core/settings/apply-settings'
import type { Shortcuts } from '@main/core/shortcuts/shortcuts'
import type { StartupProgress } from '@main/core/startup/startup-progress'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { WindowFactory } from '@main/core/windows/window-factory'
import type { DesktopShell } from '@main/desktop/shell'
import { registerTrackerRequests } from '@main/integrations'
import { registerStartupRequests, resolveTrackerDefaults, resolveWorkflowConfig } from '@main/projects'
import { GetSettingsRequestSchema, SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import type { Handlers } from './handlers'
import type { Services } from './services'

interface PostPipelineNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  services: Services
  handlers: Handlers
  windows: WindowFactory
  shortcuts: Shortcuts
  log(text: string): void
  progress: StartupProgress
  teardown: Teardown
  mcpBridge: McpBridgeHandle | undefined
}

/** Wires what needs the migrated database, the settings and the running bridge. From then on pages get answers. */
export async function bootstrapPostPipeline(needs: PostPipelineNeeds): Promise<void> {
  const { endpoint, services, handlers, log, mcpBridge } = needs
  const { registry, connection, fileAppender, logBuffer, broadcastIvraEvent, providers } = services
  const { projectWindows, rebuildMenu, windowManager } = handlers

  if (mcpBridge) {
    log('POST-LEGAL: wiring MCP bridge request/log handlers')
    mcpBridge.setRequestHandler(
      createMcpRequestHandler({
        connection,
        providers,
        broadcastIvraEvent,
        resolveTrackerDefaults,
        resolveWorkflowConfig: (tabId) => resolveWorkflowConfig(connection, tabId),
      }),
    )
    mcpBridge.setLogHandler(createMcpLogHandler(logBuffer))
    needs.teardown.set('bridge', () => mcpBridge.bridge.stop())
  }
  needs.teardown.set('git-watchers', () => handlers.gitHandle.disposeAll())
  registerTrackerRequests({ endpoint, connection, providers, broadcastIvraEvent })

  const { settings } = await callsOf(registry, SettingsService).getSettings(create(GetSettingsRequestSchema))
  log('POST-LEGAL: settings loaded, applying keybindings and log config')
  if (settings) {
    applySettings(settings, {
      updateShortcutBindings: needs.shortcuts.updateBindings,
      configureLogFiles: (limits) => fileAppender.configure(limits),
      rebuildMenu: () =>
        rebuildMenu().catch((error) => log(`MENU-REBUILD: post-pipeline rebuildMenu failed: ${error}`)),
    })
  }

  const { publishBootSnapshot } = registerStartupRequests({
    ...needs,
    registry,
    windowManager,
    rebuildMenu,
    detachStartupCloseBehavior: needs.windows.detachStartupCloseBehavior,
    attachProjectWindow: projectWindows.attach,
    restoreProjectWindows: projectWindows.restore,
  })
  endpoint.settle()
  await publishBootSnapshot()
}
