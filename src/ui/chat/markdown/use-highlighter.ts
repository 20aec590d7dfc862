import { createStore } from '@ui/shell'
import { useEffect } from 'react'

type Highlighter = typeof import('./highlighter')

const useLoaded = createStore<{ highlighter?: Highlighter }>(() => ({}))

/** Loads the highlighter on first use. Undefined until it has arrived; show the code plain meanwhile. */
export function useHighlighter(): Highlighter | undefined {
  const { highlighter } = useLoaded()
  useEffect(() => {
    if (!highlighter) void import('./highlighter').then((loaded) => useLoaded.setState({ highlighter: loaded }))
  }, [highlighter])
  return highlighter
}
