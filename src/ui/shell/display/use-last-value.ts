import { useState } from 'react'

/** The last value that was set. A closing dialog keeps showing it while it fades out. */
export function useLastValue<T>(value: T | null | undefined): T | undefined {
  const [last, setLast] = useState(value ?? undefined)
  if (value && value !== last) setLast(value)
  return value ?? last
}
