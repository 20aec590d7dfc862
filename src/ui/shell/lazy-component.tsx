import { type ComponentType, useEffect, useState } from 'react'

/**
 * A component whose code is loaded when it is first mounted; until then it draws nothing. Not React's `lazy`: React
 * holds the content of a Suspense boundary back for 300 ms, although the code arrives within a few.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): ComponentType<Props> {
  let cached: ComponentType<Props> | undefined
  // biome-ignore lint/correctness/noComponentHookFactories: like `lazy`, this is called once, at module level.
  return function LazyComponent(props) {
    const [Component, setComponent] = useState(() => cached)
    useEffect(() => {
      if (Component) return
      load().then(
        (module) => {
          cached = module.default
          setComponent(() => cached)
        },
        // Thrown while rendering, the failure reaches the nearest error boundary.
        (error) =>
          setComponent(() => {
            throw error
          }),
      )
    }, [Component])
    return Component ? <Component {...props} /> : null
  }
}
