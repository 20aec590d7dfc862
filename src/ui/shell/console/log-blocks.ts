import { LOG_BUFFER_CAPACITY, type LogEntry } from '@shared/log-entry'
import { useEffect, useState } from 'react'

const BLOCK_SIZE = 100

/** Consecutive entries. `start` counts the entries before them, dropped ones included. */
export interface LogBlock {
  start: number
  entries: readonly LogEntry[]
}

/** The log in blocks, so that a new entry redraws only the first and the last one. */
export type LogBlocks = readonly LogBlock[]

/** The main process's log buffer, followed live; undefined until it has arrived. */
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

    // Subscribe without waiting for the buffer, or entries logged in between would be lost.
    const buffer = WindowBridge.getConsoleBuffer()
    const unsubscribe = WindowBridge.subscribeConsole((entry) => {
      // A hidden window gets no animation frames, so the waiting entries need a limit too.
      if (arrived.push(entry) > LOG_BUFFER_CAPACITY) arrived.shift()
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

/** Stays the same while the first block loses entries at its front. */
export function blockKey({ start }: LogBlock): number {
  return Math.floor(start / BLOCK_SIZE)
}

/** Appends entries, and drops the oldest ones beyond the capacity of the main process's buffer. */
export function appendEntries(blocks: LogBlocks, added: readonly LogEntry[]): LogBlocks {
  const last = blocks.at(-1) ?? { start: 0, entries: [] }
  const open = [...last.entries, ...added]
  const appended = blocks.slice(0, -1)
  for (let offset = 0; offset < open.length; offset += BLOCK_SIZE) {
    appended.push({ start: last.start + offset, entries: open.slice(offset, offset + BLOCK_SIZE) })
  }

  const oldestKept = last.start + open.length - LOG_BUFFER_CAPACITY
  return appended
    .filter(({ start, entries }) => start + entries.length > oldestKept)
    .map((block) =>
      block.start < oldestKept ? { start: oldestKept, entries: block.entries.slice(oldestKept - block.start) } : block,
    )
}
