// @vitest-environment happy-dom
import { Menu, Modal } from '@mantine/core'
import { screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { renderPage } from '../../../../test/builders/render-page'
import { ignoreStrayClicks } from './stray-clicks'

ignoreStrayClicks()

function addButton(onclick: () => void): HTMLButtonElement {
  const button = document.body.appendChild(document.createElement('button'))
  return Object.assign(button, { onclick })
}

function click(target: Element, detail: number, timeStamp: number): void {
  const event = new MouseEvent('click', { bubbles: true, cancelable: true, detail })
  target.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
}

it('ignores the second click of a double click on a button that was not there at the first', () => {
  const run = vi.fn()
  const [start, next] = [addButton(() => run('start')), addButton(() => run('next'))]
  click(start, 1, 1000)
  click(start, 2, 1150)
  click(next, 3, 1300)
  expect(run.mock.calls.flat()).toEqual(['start', 'start'])

  // By keyboard, and with the pointer moved in between.
  click(next, 0, 1310)
  click(start, 1, 1320)
  expect(run.mock.calls.flat()).toEqual(['start', 'start', 'next', 'start'])

  // Browsers still count these as one series.
  click(next, 2, 1670)
  click(start, 3, 2020)
  expect(run.mock.calls.flat().slice(4)).toEqual(['next', 'start'])
})

function Page() {
  const [opened, setOpened] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpened(true)}>
        Open
      </button>
      <Modal opened={opened} onClose={() => setOpened(false)} overlayProps={{ id: 'overlay' }}>
        Text
      </Modal>
      <Menu>
        <Menu.Target>
          <button type="button">Menu</button>
        </Menu.Target>
        <Menu.Dropdown>Entries</Menu.Dropdown>
      </Menu>
    </>
  )
}

it('keeps a dialog or menu open when its button is double-clicked', async () => {
  renderPage(<Page />)
  const overlay = () => document.getElementById('overlay') as Element
  click(screen.getByText('Open'), 1, 3000)
  await screen.findByText('Text')
  click(overlay(), 2, 3400)
  click(overlay(), 3, 3490)
  await screen.findByText('Text')
  // With the pointer moved in between.
  click(overlay(), 1, 3495)
  await waitFor(() => expect(screen.queryByText('Text')).toBeNull())

  click(screen.getByText('Menu'), 1, 5000)
  click(screen.getByText('Menu'), 2, 5400)
  await screen.findByText('Entries')
  click(screen.getByText('Menu'), 3, 5800)
  await waitFor(() => expect(screen.queryByText('Entries')).toBeNull())
})
