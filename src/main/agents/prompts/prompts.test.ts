/*
 * Drives the prompts of one or two tabs through the object that `createPrompts` returns, with a
 * fake broadcast in place of the window. What is broadcast is recorded in order, so a test can
 * compare both the settled promises and the sequence a user would see.
 */
import { expect, it } from 'vitest'
import { createPrompts } from './prompts'

const ask = (question: string) => [{ question, options: [] }]
const { signal } = new AbortController()

const isExpired = (payload: object) => 'isExpired' in payload && payload.isExpired

function start(timeoutMs = 60_000) {
  const shown: string[] = []
  const prompts = createPrompts(
    {
      // Records the question's text if it is a single word, else `expired` for an expired clear,
      // else the kind of event.
      broadcastSdkEvent: (kind, payload) =>
        void shown.push(
          /"question":"(\w+)"/.exec(JSON.stringify(payload))?.[1] ?? (isExpired(payload) ? 'expired' : kind),
        ),
    },
    timeoutMs,
  )
  // The id is read at the time of the call, so the answer goes to whichever question is at the
  // head by then.
  const answerShown = (answers: object) =>
    prompts.answer('a', `${prompts.shownQuestionOf('a')?.id}`, answers as Record<string, unknown>)
  return { prompts, shown, answerShown }
}

it("shows a tab's questions one at a time, and gives each answer to the one that is shown", async () => {
  const { prompts, shown, answerShown } = start()
  const stopped = new AbortController()
  const answers = Promise.all([
    prompts.askQuestion('a', ask('first'), signal),
    prompts.askQuestion('a', ask('stopped'), stopped.signal),
    prompts.askStructuredChoice('a', ask('last')),
  ])
  void prompts.askQuestion('b', ask('other'), signal)
  // The structured choice `last` is still waiting, and a tab may have just one open bridge
  // question of either kind.
  await expect(prompts.askPermission('a', 'Bash', {})).rejects.toThrow('A permission request is already pending')

  const first = `${prompts.shownQuestionOf('a')?.id}`
  // This brings up `stopped`; the abort then clears it and brings up `last`. The late answer
  // carries the id of `first`, which is no longer shown, so it changes nothing.
  answerShown({ first: 1 })
  stopped.abort()
  prompts.answer('a', first, { late: 1 })
  answerShown({ last: 2 })
  expect(await answers).toEqual([{ first: 1 }, {}, { answers: { last: 2 } }])
  expect(shown).toEqual(['first', 'other', 'stopped', 'sdk.onQuestionClear', 'last'])
})

it("lets the agent go on when the window dismisses the agent's own question", async () => {
  const { prompts } = start()
  const answers = prompts.askQuestion('a', ask('dismissed'), signal)
  prompts.reject('a', `${prompts.shownQuestionOf('a')?.id}`, 'Dismissed')
  expect(await answers).toEqual({})
})

it('withdraws an unanswered question of the bridge when its time is up', async () => {
  const { prompts, shown } = start(1)
  await expect(prompts.askStructuredChoice('a', ask('slow'))).rejects.toThrow('Structured choice timed out')
  expect(shown).toEqual(['slow', 'expired'])
  expect(prompts.shownQuestionOf('a')).toBeUndefined()
})

it('settles an approval once, and only for its own tab', async () => {
  const { prompts } = start()
  const approval = prompts.askApproval({ tabId: 'a', toolName: 'Bash', toolUseID: 't', input: {} }, signal)
  expect(prompts.approve('b', 't', { behavior: 'allow' })).toBeUndefined()
  // The approval settles with the fixed abort decision, not with this reason, and leaves the set,
  // so the next `approve` finds nothing.
  prompts.withdrawAll('a', 'Tab session killed')
  expect(prompts.approve('a', 't', { behavior: 'allow' })).toBeUndefined()
  expect(await approval).toEqual({ behavior: 'deny', message: 'Session aborted' })
})
