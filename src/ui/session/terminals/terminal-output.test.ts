// @vitest-environment happy-dom
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { expect, it, onTestFinished, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { openSession } from '../../../../test/builders/session'
import { handleCreateSubtab } from '../tabs'
import { receiveTerminalOutput, showTerminalOutput } from './terminal-output'

// Letters stand for whole pieces here: both screen methods add just the first character, so
// `shown` spells the order in which pieces reached the screen.
it('holds a flood back for a moment, keeps the order, and acknowledges everything', () => {
  vi.useFakeTimers()
  let acknowledged = 0
  vi.stubGlobal('WindowBridge', { terminal: { acknowledge: (_id: string, chars: number) => (acknowledged += chars) } })
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals())
  let shown = ''
  const screen = {
    write(text: string, onProcessed: () => void) {
      shown += text[0]
      onProcessed()
    },
    catchUp: (text: string) => (shown += text[0]),
  }
  // At 65,536 characters a piece exceeds the 32,768 flood limit, so it waits for the 50 ms timer
  // unless a short piece, an eighth piece or hiding flushes it first.
  const flood = (letter: string) => receiveTerminalOutput('t', letter.repeat(65_536))

  const hide = showTerminalOutput('t', screen)
  flood('a')
  expect(shown).toBe('')
  // One character is below the limit, so the batch is written at once, with the waiting 'a' ahead
  // of 'b'.
  receiveTerminalOutput('t', 'b')
  expect(shown).toBe('ab')
  flood('c')
  vi.runAllTimers()
  expect(shown).toBe('abc')
  flood('d')
  // Hiding writes the waiting 'd' before the screen is removed. The next flood finds no screen, so
  // it is acknowledged on arrival and kept until `catchUp`.
  hide()
  flood('e')
  showTerminalOutput('t', screen)()
  // Four floods and the single 'b' make 262,145 characters.
  expect({ shown, acknowledged }).toEqual({ shown: 'abcde', acknowledged: 4 * 65_536 + 1 })
})

it('says at the end of the output that the program of a sub-tab has ended', async () => {
  await openSession([{ id: 'ada', role: 'worker' }])
  mainProcess.answerCall(RepositoryWindowService.method.createSubtab, () => ({ subtab: { id: 'shell' } }))
  await handleCreateSubtab('ada')
  // No screen is registered for this terminal yet, so the output and the note about its end both
  // wait in the backlog.
  mainProcess.push('terminal.onData', 'shell', 'No such file')
  mainProcess.push('terminal.onExit', 'shell', 3)
  let shown = ''
  showTerminalOutput('shell', { write: () => {}, catchUp: (text) => (shown += text) })()
  expect(shown).toMatch(/No such file\r\n.*\[Ended with exit code 3\]/)
})
