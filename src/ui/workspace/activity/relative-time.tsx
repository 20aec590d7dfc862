import { formatTimeAgo } from '@shared/format-timestamp'
import { createContext, type ReactNode, use, useEffect, useState } from 'react'
import styles from './activity.module.css'

const TICK_MS = 30_000
const Tick = createContext(0)

/** Keeps every `RelativeTime` inside it current with one timer. */
export function RelativeTimeClock({ children }: { children: ReactNode }) {
  const [tick, setTick] = useState(0)
  useEffect(() => {
    const timer = setInterval(() => setTick((count) => count + 1), TICK_MS)
    return () => clearInterval(timer)
  }, [])
  return <Tick value={tick}>{children}</Tick>
}

export function RelativeTime({ time }: { time: string }) {
  use(Tick)
  return (
    <time className={styles.time} dateTime={time}>
      {formatTimeAgo(time, Date.now())}
    </time>
  )
}
