import { expect, it } from 'vitest'
import { errorMessageOf, isPrNotFoundError } from './error-message'

const circle: { self?: object } = {}
circle.self = circle

it.each([
  { error: new Error('No such Pull Request'), message: 'No such Pull Request', isMissingPr: true },
  { error: 'Not found', message: 'Not found', isMissingPr: true },
  { error: { message: 'Gone', status: 404 }, message: 'Gone', isMissingPr: true },
  { error: { code: 7 }, message: '{"code":7}', isMissingPr: false },
  { error: new Error('__ISSUE_NOT_FOUND__:7:Issue 7 not found'), message: 'Issue 7 not found', isMissingPr: true },
  { error: circle, message: 'Unknown error', isMissingPr: false },
  { error: undefined, message: 'Unknown error', isMissingPr: false },
])('reads "$message" from $error', ({ error, message, isMissingPr }) => {
  expect(errorMessageOf(error)).toBe(message)
  expect(isPrNotFoundError(error)).toBe(isMissingPr)
})
