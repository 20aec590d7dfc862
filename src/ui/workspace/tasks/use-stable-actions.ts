import { useLayoutEffect, useMemo, useRef } from 'react'

/** The same functions from drawing to drawing, which call the latest given ones; so cards need not be drawn again. */
export function useStableActions<Actions extends object>(actions: Actions): Actions {
  const latest = useRef(actions)
  useLayoutEffect(() => {
    latest.current = actions
  })
  const entries = Object.entries(actions) as [keyof Actions, unknown][]
  const given = entries.flatMap(([name, action]) => (action ? [name] : [])).join()
  return useMemo(() => {
    const call =
      (name: string) =>
      (...args: unknown[]) => {
        const action = latest.current[name as keyof Actions] as ((...args: unknown[]) => unknown) | undefined
        return action?.(...args)
      }
    const names = given.split(',').filter(Boolean)
    return Object.fromEntries(names.map((name) => [name, call(name)])) as Actions
  }, [given])
}
