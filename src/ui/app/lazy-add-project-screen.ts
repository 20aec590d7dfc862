import { lazy } from 'react'

/** Loaded on demand, as most starts lead straight to a project. The pages that show it get it as a property. */
export const AddProjectScreen = lazy(async () => ({
  default: (await import('@ui/add-project/add-project-screen')).AddProjectScreen,
}))
