import { ErrorBoundary } from '@ui/shell'
import { ProjectPage } from '@ui/workspace/page/project-page'
import { lazy } from 'react'

/** Handed to the page, as this screen needs the settings, which need the shell that it belongs to. */
const AddProjectScreen = lazy(async () => ({
  default: (await import('@ui/shell/add-project/add-project-screen')).AddProjectScreen,
}))

export function ProjectRoute() {
  return (
    <ErrorBoundary name="RepositoryPage" fallback="inline">
      <ProjectPage AddProjectScreen={AddProjectScreen} />
    </ErrorBoundary>
  )
}
