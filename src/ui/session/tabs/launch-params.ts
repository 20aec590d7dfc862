import { type LaunchParams, parseLaunchParams } from '@shared/launch-params'
import type { AgentTab } from '@ui/project'
import { tabCalls } from './tab-records'
import { patchTab } from './tabs-store'

export const launchParamsOf = ({ launchParams }: AgentTab): LaunchParams => parseLaunchParams(launchParams)

/** Changes the parameters in the window and in the tab's record. Never fails. */
export async function storeLaunchParams(tabId: string, params: LaunchParams): Promise<void> {
  const launchParams = JSON.stringify(params)
  patchTab(tabId, { launchParams })
  await tabCalls.updateTabLaunchParams({ tabId, launchParams }).catch(() => {})
}
