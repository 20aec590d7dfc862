import { yieldToEventLoop } from '@main/core/yield-to-event-loop'

/**
 * The application's code, lowest floor first. Compiled and evaluated in one piece it would block this thread for more
 * than 100 ms. A dynamic import becomes a file of its own in the build, and the event loop runs while each one is read.
 */
const STEPS = [
  // A schema file decodes its descriptors when it is evaluated.
  ...Object.values(import.meta.glob('/src/shared/schema/**/*_pb.ts')),
  () => import('chokidar'),
  () => import('@main/integrations'),
  () => import('@main/projects'),
  () => import('@main/usage'),
  () => import('@main/agents'),
  () => import('@main/agent-bridge'),
]

export async function loadApplication(): Promise<typeof import('./main')> {
  for (const load of STEPS) await load()
  const application = await import('./main')
  await yieldToEventLoop()
  return application
}
