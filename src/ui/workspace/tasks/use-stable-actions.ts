import { useLayoutEffect, useRef, useState } from 'react'

/** Wraps callbacks in functions that keep their identity and call the latest version, so cards need not re-render. */
export function useStableActions<Actions extends Record<string, (...args: never[]) => unknown>>(
  actions: Actions,
): Actions {
  const latest = useRef(actions)
  useLayoutEffect(() => {
    latest.current = actions
  })
  const [stable] = useState(() => {
    const wrap = (name: string) => [name, (...args: never[]) => latest.current[name]?.(...args)]
    return Object.fromEntries(Object.keys(actions).map(wrap)) as Actions
  })
  return stable
}
