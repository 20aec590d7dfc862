import { ErrorBoundary } from '@ui/shell'
import { ProjectPage } from '@ui/workspace/page/project-page'
import { AddProjectScreen } from './lazy-add-project-screen'

export function ProjectRoute() {
  return (
    <ErrorBoundary name="RepositoryPage" fallback="inline">
      <ProjectPage AddProjectScreen={AddProjectScreen} />
    </ErrorBoundary>
  )
}
