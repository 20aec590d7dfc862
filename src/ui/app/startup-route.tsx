import { StartupPage } from '@ui/shell/startup/startup-page'
import { AddProjectScreen } from './lazy-add-project-screen'

export function StartupRoute() {
  return <StartupPage AddProjectScreen={AddProjectScreen} />
}
