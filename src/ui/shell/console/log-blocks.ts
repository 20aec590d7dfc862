import type { LogEntry } from '@shared/log-entry'
import { useEffect, useState } from 'react'

const BLOCK_SIZE = 100

/** The log in blocks of which only the last one changes, so that a new entry draws no other again. */
export type LogBlocks = readonly (readonly LogEntry[])[]

/** The log so far and everything that is added to it; undefined until the log has arrived. */
export function useLogBlocks(): LogBlocks | undefined {
  const [blocks, setBlocks] = useState<LogBlocks>()

  useEffect(() => {
    let arrived: LogEntry[] = []
    let isLoaded = false
    let frame = 0
    const show = () => {
      const entries = arrived
      arrived = []
      frame = 0
      setBlocks((before = []) => appendEntries(before, entries))
    }

    // Both at once, or what is logged while the answer travels would be missing.
    const buffer = WindowBridge.getConsoleBuffer()
    const unsubscribe = WindowBridge.subscribeConsole((entry) => {
      arrived.push(entry)
      if (isLoaded) frame ||= requestAnimationFrame(show)
    })
    const stop = () => {
      unsubscribe()
      cancelAnimationFrame(frame)
    }

    async function load() {
      try {
        arrived = [...(await buffer), ...arrived]
      } catch (error) {
        stop()
        throw error
      }
      isLoaded = true
      show()
    }
    void load()
    return stop
  }, [])

  return blocks
}

export function appendEntries(blocks: LogBlocks, entries: readonly LogEntry[]): LogBlocks {
  const open = [...(blocks.at(-1) ?? []), ...entries]
  const appended = blocks.slice(0, -1)
  for (let start = 0; start < open.length; start += BLOCK_SIZE) appended.push(open.slice(start, start + BLOCK_SIZE))
  return appended
}
