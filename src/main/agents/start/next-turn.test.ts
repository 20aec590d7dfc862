import { BACKGROUND_ENDED_PROMPT, RESUME_PROMPT } from '@shared/unattended-prompts'
import { expect, it } from 'vitest'
import { decideNextTurn } from './next-turn'

const finished = { isFinished: true, isCutOff: false }
const rest = { notice: 'awaiting_user' }
const resume = { prompt: RESUME_PROMPT }

it.each([
  { when: 'its turn was cut off', worker: resume, chat: { notice: 'turn_cut_off' } },
  { when: 'nothing shows whether its turn was over', isCutOff: false, worker: resume, chat: rest },
  { when: 'its turn was over', ...finished, worker: rest, chat: rest },
  { when: 'the user had stopped it', turn: 'stopped', worker: rest, chat: rest },
  { when: 'it had ended its session', turn: 'ended', worker: rest, chat: rest },
  { when: 'it waited for an answer', turn: 'asking', worker: resume, chat: resume },
  { when: 'it had asked in its last words', turn: 'asking', ...finished, worker: rest, chat: rest },
  {
    when: 'it waited for its background work',
    turn: 'background',
    worker: { prompt: BACKGROUND_ENDED_PROMPT },
    chat: rest,
  },
  { when: 'it had not taken up a message', hasUnreadMessage: true, worker: resume, chat: resume },
  {
    when: 'the user had stopped it before it took up a message',
    turn: 'stopped',
    hasUnreadMessage: true,
    worker: rest,
    chat: rest,
  },
  { when: 'it is given messages', isGivenMore: true, worker: {}, chat: {} },
] as const)('decides what a resumed agent is told when $when', ({ when: _, worker, chat, ...facts }) => {
  const decide = (role: string) =>
    decideNextTurn({ role, turn: 'working', isFinished: false, isCutOff: true, isGivenMore: false, ...facts })
  expect({ worker: decide('worker'), chat: decide('admin') }).toEqual({ worker, chat })
})
