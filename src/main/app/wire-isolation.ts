import { createIsolation, type IsolatedPlaces, type IsolationNeeds } from '@main/agents'
import { resourcesPath } from './build-values'
import type { Core } from './wire-core'

/** The sandboxes and dev containers in which projects can run their agents. */
export function wireIsolation(
  core: Core,
  needs: Pick<IsolationNeeds, 'resolveWorkBase' | 'refreshWorktree' | 'startHttp'>,
): IsolatedPlaces {
  const isolation = createIsolation({ ...core, ...needs, resourcesPath })
  core.teardown.set('dev-containers', isolation.stopContainers)
  core.teardown.set('sandboxes', isolation.sandboxes.closeAll)
  return isolation
}
