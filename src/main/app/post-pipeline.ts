import { create } from '@bufbuild/protobuf'
import type { McpBridgeHandle } from '@main/bridge'
import type { WindowEndpoint } from '@main/core/bridge/window-endpoint'
import { callsOf } from '@main/core/calls/service-registry'
import type { Teardown } from '@main/core/lifecycle/teardown'
import { createMcpLogHandler } from '@main/core/logging/mcp-log-handler'
import { registerStartupRequests, type StartupProgress } from '@main/core/startup/startup-requests'
import type { WindowFactory } from '@main/core/windows/window-factory'
import type { WindowManager } from '@main/core/windows/window-manager'
import type { DesktopShell } from '@main/desktop/shell'
import { GetSettingsRequestSchema, SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import type { Services } from './services'

interface PostPipelineNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  services: Services
  windowManager: WindowManager
  windows: WindowFactory
  log(text: string): void
  progress: StartupProgress
  teardown: Teardown
  mcpBridge: McpBridgeHandle | undefined
  rebuildMenu(): Promise<void>
}

const MIB = 1024 * 1024

/** Wires what needs the migrated database, the settings and the running bridge. From then on pages get answers. */
export async function bootstrapPostPipeline(needs: PostPipelineNeeds): Promise<void> {
  const { endpoint, services, log, mcpBridge } = needs
  const { registry, fileAppender, logBuffer, webContentsToWindowId } = services

  if (mcpBridge) {
    log('POST-LEGAL: wiring MCP bridge log handler')
    mcpBridge.setLogHandler(createMcpLogHandler(logBuffer))
    needs.teardown.set('bridge', () => mcpBridge.bridge.stop())
  }

  const { settings } = await callsOf(registry, SettingsService).getSettings(create(GetSettingsRequestSchema))
  log('POST-LEGAL: settings loaded, applying log config')
  fileAppender.configure({
    maxFileSizeBytes: (settings?.logMaxFileSizeMb ?? 10) * MIB,
    maxFiles: settings?.logMaxFiles ?? 5,
  })

  const { publishBootSnapshot } = registerStartupRequests({
    ...needs,
    registry,
    detachStartupCloseBehavior: needs.windows.detachStartupCloseBehavior,
    attachProjectWindow: (window, projectId) => {
      webContentsToWindowId.set(window.id, projectId)
      window.on('closed', () => webContentsToWindowId.delete(window.id))
    },
    restoreProjectWindows: async () => {},
  })
  endpoint.settle()
  await publishBootSnapshot()
}
