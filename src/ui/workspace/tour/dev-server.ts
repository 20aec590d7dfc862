import { findTab, patchTab, setSubtabSession, tabCalls, useTabs } from '@ui/session/tabs'
import { typeAtShellPrompt } from '@ui/session/terminals'
import { readProgress } from './tour-progress'

const TOUR_DEV_SERVER_START_PORT = 3000

interface DevServer {
  port: number
  /** Missing when no terminal could be opened. */
  subtabId?: string
}

let latest: Promise<DevServer | undefined> = Promise.resolve(undefined)

/** Starts the demo application under the review tab, unless it still runs from an earlier call. Answers its port. */
export async function ensureDevServer(): Promise<number> {
  const started = latest.then((server) => (server?.subtabId && isRunning(server.subtabId) ? server : startDevServer()))
  latest = started.catch(() => undefined)
  return (await started).port
}

async function startDevServer(): Promise<DevServer> {
  const port = await findUnusedPort()
  const parentId = readProgress().reviewTab?.id
  if (!parentId) return { port }
  const { subtab } = await tabCalls.createSubtab({ repositoryWindowTabId: parentId, name: 'Dev Server' })
  const parent = findTab(parentId)
  if (!subtab?.resolvedCwd || !parent) return { port }

  const { id, resolvedCwd: cwd } = subtab
  patchTab(parentId, { subtabs: [...parent.subtabs.filter((other) => other.id !== id), subtab] })
  // A variable in front of a command reaches only that command, and Windows shells reject it.
  WindowBridge.terminal.spawn({ tabId: id, cwd, env: { PORT: String(port) } })
  setSubtabSession(id, true)
  const variable = WindowBridge.platform === 'win32' ? '' : `PORT=${port} `
  await typeAtShellPrompt(id, `${variable}npm install && npm run dev\r`, () => isRunning(id))
  return { port, subtabId: id }
}

/** A port that is free for IPv4 may hold another development server on IPv6, which would pass for ours. */
async function findUnusedPort(from = TOUR_DEV_SERVER_START_PORT): Promise<number> {
  const port = await WindowBridge.net.findAvailablePort(from)
  return (await WindowBridge.net.probePort(port)) ? findUnusedPort(port + 1) : port
}

const isRunning = (subtabId: string) => useTabs.getState().subtabSessions.has(subtabId)
