import type { LogEntry } from '@shared/log-entry'

/** Writes to the application's log. `topic` is "<category>/<sub-category>". */
export function log(level: LogEntry['level'], topic: `${string}/${string}`, message: string, data?: unknown): void {
  const [category = '', subcategory = ''] = topic.split('/')
  WindowBridge.emitLog({ level, category, subcategory, message, ...(data !== undefined && { data }) })
}
