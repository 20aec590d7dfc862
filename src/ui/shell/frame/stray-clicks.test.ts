// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { ignoreStrayClicks } from './stray-clicks'

it('ignores the second click of a double click on a button that was not there at the first', () => {
  ignoreStrayClicks()
  const run = vi.fn()
  const addButton = (name: string) => {
    const button = document.body.appendChild(document.createElement('button'))
    button.onclick = () => run(name)
    return button
  }
  const click = (button: Element, detail: number, timeStamp: number) => {
    const event = new MouseEvent('click', { bubbles: true, cancelable: true, detail })
    button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
  }
  const [start, next] = [addButton('start'), addButton('next')]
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
