// @vitest-environment happy-dom
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { beforeClosing } from './before-closing'
import { ClosingModals } from './closing-modals'

it('lets the window close only when its pending work is done', async () => {
  let finish = () => {}
  const stop = beforeClosing(() => new Promise<void>((resolve) => (finish = resolve)))
  renderPage(<ClosingModals />)

  act(() => mainProcess.push('onCloseWindowConfirm'))
  fireEvent.click(screen.getByText('Cancel'))
  act(() => mainProcess.push('onCloseWindowConfirm'))
  await act(async () => fireEvent.click(screen.getByText('Close Window')))
  expect(screen.queryByRole('dialog')).toBeNull()
  expect(mainProcess.sent).toEqual([['cancelCloseWindow']])

  await act(async () => finish())
  expect(mainProcess.sent).toEqual([['cancelCloseWindow'], ['confirmCloseWindow']])

  stop()
  act(() => mainProcess.push('onQuitConfirm'))
  await act(async () => fireEvent.click(screen.getByText('Quit')))
  expect(mainProcess.sent.at(-1)).toEqual(['confirmQuit'])
})
