import { ErrorBoundary } from '@ui/shell'
import { ProjectPage } from '@ui/workspace/page/project-page'
import { lazy } from 'react'

/** Handed to the page, which stands on the same floor and cannot import it. */
const AddProjectScreen = lazy(async () => ({
  default: (await import('@ui/add-project/add-project-screen')).AddProjectScreen,
}))

export function ProjectRoute() {
  return (
    <ErrorBoundary name="RepositoryPage" fallback="inline">
      <ProjectPage AddProjectScreen={AddProjectScreen} />
    </ErrorBoundary>
  )
}
