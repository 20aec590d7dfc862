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
  const click = (button: Element, detail: number) =>
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }))
  const [start, next] = [addButton('start'), addButton('next')]
  click(start, 1)
  click(start, 2)
  click(next, 3)
  click(next, 0)
  click(next, 1)
  expect(run.mock.calls.flat()).toEqual(['start', 'start', 'next', 'next'])
})
