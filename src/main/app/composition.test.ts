import type { DescService } from '@bufbuild/protobuf'
import { featureFlags } from '@main/core/feature-flags'
import { registerLifecycleHandlers } from '@main/core/lifecycle/quit'
import { TEARDOWN_ORDER, Teardown } from '@main/core/lifecycle/teardown'
import { createShortcuts } from '@main/core/shortcuts/shortcuts'
import { ColorSchemeState } from '@main/core/windows/color-scheme'
import type { WindowFactory } from '@main/core/windows/window-factory'
import { SlackNotificationService } from '@shared/schema/havrindel/v1/slack_notification_pb'
import { expect, it, vi } from 'vitest'
import { createTestShell } from '../../../test/builders/desktop-shell'
import { withoutKeyStore } from '../../../test/builders/key-store'
import { withoutOAuth } from '../../../test/builders/oauth-stand-in'
import { temporaryFolder } from '../../../test/builders/temporary-folder'
import { bootstrapHandlers } from './handlers'
import { bootstrapPostPipeline } from './post-pipeline'
import { bootstrapServices } from './services'
import { createStartupSteps } from './startup-steps'

/** Every service of the schema that this build offers. */
const SERVICES = Object.values(import.meta.glob<object>('/src/shared/schema/**/*_pb.ts', { eager: true }))
  .flatMap((file) => Object.values(file))
  .filter((exported): exported is DescService => exported.kind === 'service')
  .filter((service) => featureFlags.slack || service !== SlackNotificationService)

it('registers a handler for every bridge member and structured call, and an owner for every teardown step', async () => {
  vi.stubEnv('HOME', temporaryFolder())
  const dataDir = temporaryFolder()
  const { shell, endpoint } = createTestShell({
    on: () => () => {},
    onWillQuit() {},
    theme: { dark: false, setSource() {}, onChange() {} },
    secrets: withoutKeyStore,
  })
  const log = () => {}
  const progress = {
    initialized: false,
    firstProjectOpened: false,
    showProjectPicker: false,
    pendingDirectories: new Map(),
  }
  const teardown = new Teardown((step, error) => expect.soft(error, step).toBeUndefined())
  const setTeardownStep = vi.spyOn(teardown, 'set')
  const lifecycle = registerLifecycleHandlers({
    shell,
    endpoint,
    log,
    platform: 'linux',
    isInitialized: () => false,
    isQuitting: () => false,
    setQuitting() {},
    flushWindowStates() {},
    endAllSessions: async () => {},
    endWindowSessions: async () => {},
    host: process,
    teardown,
  })
  const colors = new ColorSchemeState(shell.theme)
  const shortcuts = createShortcuts(endpoint)
  const windows = {} as WindowFactory
  const services = bootstrapServices({
    shell,
    endpoint,
    colors,
    startupLog: { log },
    dataDir,
    shortcuts,
    rebuildMenu: async () => {},
    oauthCallbacks: withoutOAuth,
    teardown,
  })
  const shared = { shell, endpoint, services, windows, shortcuts, progress, log }
  const handlers = bootstrapHandlers({ ...shared, lifecycle, dataDir, isQuitting: () => false, setQuitting() {} })
  const { steps, context } = createStartupSteps(services.core.registry, {
    dataDir,
    environment: Promise.resolve(),
    offerRepair: async () => false,
  })
  for (const { execute } of steps) expect(await execute()).toEqual({ success: true })
  await bootstrapPostPipeline({ ...shared, handlers, mcpBridge: context.mcpBridge })

  expect(endpoint.unanswered()).toEqual([])
  expect(SERVICES).not.toEqual([])
  for (const { typeName, methods } of SERVICES) {
    for (const { localName } of methods)
      expect.soft(() => services.core.registry.getMethod(typeName, localName)).not.toThrow()
  }
  // A step that is set twice would lose its first owner.
  expect(setTeardownStep.mock.calls.map(([step]) => step).sort()).toEqual(TEARDOWN_ORDER.toSorted())
  await teardown.run()
  services.core.connection.close()
})
