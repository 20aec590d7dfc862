import { expect, it } from 'vitest'
import { OpenCodeRequestError } from './opencode-client'
import { normalizeOpenCodeError } from './opencode-errors'

it.each([
  [undefined, 'Unknown error', 'OpenCode'],
  ['{broken', '{broken', 'OpenCode'],
  ['{"detail":"No such model"}', 'No such model', 'OpenCode'],
  [new OpenCodeRequestError(404, '{"name":"NotFoundError","data":{"message":"Gone"}}'), 'Gone', 'OpenCode'],
  [{ name: 'ProviderAuthError', data: { message: '401 {"detail":"Wrong key"}' } }, 'Wrong key', 'Provider'],
  [{ name: 'APIError', message: 'Overloaded {' }, 'Overloaded {', 'Provider'],
  [
    {
      name: 'ConfigInvalidError',
      data: {
        path: '/a/opencode.json',
        issues: Array(2).fill({ path: ['permission', 'bash'], message: 'Got "maybe"' }),
      },
    },
    'The configuration of OpenCode in /a/opencode.json is invalid: permission.bash: Got "maybe"',
    'OpenCode',
  ],
  [
    {
      name: 'UnknownError',
      data: { message: 'ProviderNoProvidersError: No providers are available\n  at prompt (/$bunfs)' },
    },
    'OpenCode is not signed in to any provider. Run `opencode auth login` in a terminal, then send a message to go on.',
    'OpenCode',
  ],
  [
    new OpenCodeRequestError(503, '{"message":"Location plugins did not finish activating","service":"plugin"}'),
    'OpenCode is still loading its plug-ins. Try again later, or check those in its configuration.',
    'OpenCode',
  ],
  [{ name: 'MessageOutputLengthError' }, '{"name":"MessageOutputLengthError"}', 'OpenCode'],
])('reads the error %j', (error, message, source) => {
  expect(normalizeOpenCodeError(error)).toEqual({ message, source })
})
