import { expect, it } from 'vitest'
import { classifyAgentError } from './agent-errors'

const nested = (depth: number): object => (depth === 0 ? { message: 'billing' } : { cause: nested(depth - 1) })
const circular: Record<string, unknown> = { message: 'odd' }
circular.cause = circular

it.each([
  ['429 unauthorized', 'rate_limit'],
  [new Error('outer', { cause: new Error('Invalid API key') }), 'auth'],
  [{ errors: ['x', { response: { code: 'ECONNRESET' } }] }, 'transient'],
  [{ error: 'Prompt is too long (429)' }, 'context_exceeded'],
  ['took 15000ms', 'generic'],
  [nested(5), 'billing'],
  [nested(6), 'generic'],
  [circular, 'generic'],
  [undefined, 'generic'],
])('classifies error %# as its kind', (error, kind) => {
  expect(classifyAgentError(error).kind).toBe(kind)
})
