import type { BootProgressEvent } from '../../boot-stages'
import type {
  BootSnapshot,
  CompleteStartupRequest,
  PendingDirectory,
  StartupConfig,
  StartupExecResult,
} from '../../startup'
import { command, registeredSubscription, request, subscription, syncRequest, value } from '../member'

export interface BootProgress {
  /** Every event received so far, oldest first. */
  replay(): BootProgressEvent[]
  subscribe(callback: (event: BootProgressEvent) => void): () => void
}

export const startupMembers = {
  /** Whether this is the window that showed the boot skeleton. */
  'startup.isBootWindow': value<boolean>(),
  /** The launch window's page registers as soon as it loads. */
  'startup.bootProgress': registeredSubscription<[event: BootProgressEvent], BootProgress>(),
  'startup.getBootSnapshot': syncRequest<BootSnapshot | null>(),
  'startup.onBootSnapshot': subscription<[snapshot: BootSnapshot]>(),
  /** Asked for once, when the page loads. */
  'startup.pendingDirectory': syncRequest<PendingDirectory | null, PendingDirectory | null>(),
  'startup.onOpenDirectory': subscription<[directoryPath: string]>(),

  'startup.getConfig': request<[], StartupConfig>(),
  'startup.menuReady': command(),
  /** Turns the start-up window into the window of that project. */
  'startup.complete': command<[choice: CompleteStartupRequest]>(),
  'startup.onNavigate': subscription<[route: string]>(),
  'startup.exec': request<[cwd: string, command: string, args: string[]], StartupExecResult>(),
  /** Ends the fetch or push that `startup.exec` runs in the directory. */
  'startup.cancelTransfer': command<[cwd: string]>(),
}
