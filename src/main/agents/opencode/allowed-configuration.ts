import { isNeededByOpenCode, type ProjectProgram } from '@shared/project-programs'

const REFUSAL =
  'OpenCode would run plug-ins or settings of this project that you have not allowed. Allow them under "Programs of the project" in the project\'s settings, or choose a Claude model.'

/**
 * Whether OpenCode has to work without the project's configuration. Fails when it cannot be kept from what the user has
 * not allowed.
 */
export function mustIgnoreConfiguration(forbidden: ProjectProgram[], place: 'host' | 'sandbox' | 'container'): boolean {
  if (forbidden.length > 0 && (place !== 'host' || forbidden.some(isNeededByOpenCode))) throw new Error(REFUSAL)
  return forbidden.length > 0
}
