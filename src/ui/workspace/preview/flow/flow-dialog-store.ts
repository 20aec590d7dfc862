import { createStore } from '@ui/shell'

export type PrFlowMode = 'create' | 'update'

/** The tab whose pull-request dialog is open. */
export const usePrFlowDialog = createStore<{ tabId: string; mode: PrFlowMode | null }>(() => ({
  tabId: '',
  mode: null,
}))

export const openPrFlow = (tabId: string, mode: PrFlowMode) => usePrFlowDialog.setState({ tabId, mode })

export const closePrFlow = () => usePrFlowDialog.setState({ mode: null })
