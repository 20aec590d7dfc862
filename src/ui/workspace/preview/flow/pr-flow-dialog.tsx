import { Modal } from '@mantine/core'
import { selectTab, useTabs } from '@ui/session/tabs'
import { useLastValue } from '@ui/shell'
import { useState } from 'react'
import { keepFocus } from '../return-focus'
import { PrFlowContent } from './pr-flow-modal'
import { closePrFlow, usePrFlows } from './pr-flows'

/** Takes a tab's uncommitted work to a new pull request, or to the one that it has. */
export function PrFlowDialog() {
  const shown = usePrFlows((flows) => flows.shown)
  const { tabId = '', mode = 'create' } = useLastValue(shown) ?? {}
  const tab = useTabs(selectTab(tabId))
  const run = usePrFlows(({ runs }) => runs.get(tabId))
  // Kept while the closing dialog fades out.
  const [shownRun, setShownRun] = useState(run)
  if (shown && run !== shownRun) setShownRun(run)
  return (
    <Modal
      opened={Boolean(shown && tab)}
      title={mode === 'create' ? 'Create Pull Request' : 'Update Pull Request'}
      closeOnEscape={false}
      closeOnClickOutside={false}
      closeButtonProps={{ 'aria-label': 'Close dialog' }}
      onClose={() => closePrFlow(tabId)}
      // Mantine waits 10 ms before it gives the focus back, and does not if another element has it by then.
      onExitTransitionEnd={() => setTimeout(keepFocus, 20)}
    >
      {tab && <PrFlowContent key={tabId} tab={tab} mode={mode} run={shownRun} />}
    </Modal>
  )
}
