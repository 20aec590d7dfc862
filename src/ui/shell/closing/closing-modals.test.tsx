// @vitest-environment happy-dom
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { ClosingModals } from './closing-modals'

// Pushed events play the main process asking, and `sent` records what the page answers.
it('lets the window close or the application quit only when the user agrees', () => {
  renderPage(<ClosingModals />)

  act(() => mainProcess.push('onCloseWindowConfirm'))
  fireEvent.click(screen.getByText('Cancel'))
  act(() => mainProcess.push('onCloseWindowConfirm'))
  // Opening the dialog a second time sends nothing by itself, so the cancel is still the only
  // message.
  expect(mainProcess.sent).toEqual([['cancelCloseWindow']])
  fireEvent.click(screen.getByText('Close Window'))
  expect(screen.queryByRole('dialog')).toBeNull()
  expect(mainProcess.sent).toEqual([['cancelCloseWindow'], ['confirmCloseWindow']])

  act(() => mainProcess.push('onQuitConfirm'))
  fireEvent.click(screen.getByText('Quit'))
  // The list still holds the answers from the window question, so just the last entry is compared.
  expect(mainProcess.sent.at(-1)).toEqual(['confirmQuit'])
})
