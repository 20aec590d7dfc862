// @vitest-environment happy-dom
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { act, fireEvent, screen } from '@testing-library/react'
import { type ComponentProps, useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { GitHubCredentialForm } from './host-credential-form'
import { baseUrlOf } from './hosts'
import { pollDeviceFlow } from './poll-device-flow'
import { storeTestedCredential } from './store-tested-credential'

/**
 * The service's method descriptors, by which the simulated main process tells which call it is to
 * answer.
 */
const { setCredential, testConnection, completeOAuthFlow } = CredentialService.method

// Four cases: a success, a success whose signal was already aborted, a refusal, and a call that
// fails. Only the first may write, and it must also keep the username that the test returned.
it.each([
  {
    test: async () => ({ success: true, username: 'ada' }),
    stored: [{ token: 'new', username: 'ada' }],
  },
  { test: async () => ({ success: true }), signal: AbortSignal.abort(), stored: [] },
  { test: async () => ({ success: false }), stored: [] },
  { test: () => Promise.reject(new Error('closed')), stored: [] },
])(
  'stores a token only after its test has succeeded (%#)',
  async ({ test, signal = new AbortController().signal, stored }) => {
    // Collects each credential that is written, so that an empty array proves that nothing was
    // stored.
    const written: unknown[] = []
    mainProcess.answerCall(setCredential, ({ credential }) => {
      written.push(credential)
      return {}
    })
    mainProcess.answerCall(testConnection, test)

    // Some cases may reject. That is ignored here because only what was written counts.
    await storeTestedCredential('github', { token: 'new' }, signal).catch(() => {})
    // `toMatchObject` also compares the length of arrays, so an extra write fails the case too.
    expect(written).toMatchObject(stored)
  },
)

it('polls a sign-in at the pace that the service asks for', async () => {
  // The third answer differs in case only and must still count as pending. The last one is final
  // and ends the polling.
  const answers = ['authorization_pending', 'slow_down', 'Authorization_Pending', 'expired_token']
  // The clock starts at 0, so the recorded times are the milliseconds since the start.
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const askedAt: number[] = []
  mainProcess.answerCall(completeOAuthFlow, () => {
    askedAt.push(Date.now())
    return { success: false, message: answers.shift() }
  })
  const { signal } = new AbortController()

  const result = pollDeviceFlow({ provider: 'github', code: 'device' }, { intervalSeconds: 1, signal })
  await vi.runAllTimersAsync()
  expect(await result).toMatchObject({ success: false, message: 'expired_token' })
  // An interval of 1 second is raised to 5, hence 5000 and 10,000. "slow_down" at 10,000 adds 5
  // seconds to the wait, hence 20,000. The pending answer keeps the wait of 10 seconds, hence
  // 30,000.
  expect(askedAt).toEqual([5000, 10_000, 20_000, 30_000])
})

/**
 * Holds the token and the host as a real caller would, so that typing has an effect. The given
 * props are spread last and override these defaults.
 */
function Form(props: Partial<ComponentProps<typeof GitHubCredentialForm>>) {
  const [token, setToken] = useState('')
  const [host, setHost] = useState('github.com')
  return (
    <GitHubCredentialForm
      {...{ token, host, isTesting: false, applicationId: '' }}
      deviceFlow={{ start: vi.fn(), poll: vi.fn() }}
      onApplicationIdChange={() => {}}
      onTokenChange={setToken}
      onHostChange={setHost}
      onTestConnection={() => {}}
      {...props}
    />
  )
}
/**
 * `getByRole` throws if nothing matches, so a bare call already asserts that the button is there.
 */
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })

it('drops whatever a cancelled sign-in still answers', async () => {
  // Replaced by the resolver of the pending poll, which lets the test answer at a moment of its
  // choosing.
  let confirm = (_: { success: boolean; message: string }) => {}
  const info = { userCode: 'AB-12', verificationUri: 'https://github.com/login/device', deviceCode: 'd', interval: 5 }
  const poll = vi.fn((..._: [object, AbortSignal]) => new Promise<never>((resolve) => (confirm = resolve as never)))
  renderPage(<Form deviceFlow={{ start: async () => info, poll }} />)

  await act(async () => fireEvent.click(button('Sign in with GitHub')))
  screen.getByText('AB-12')
  fireEvent.click(button('← Back'))
  // Answers after the cancel with an error that would raise a banner if it still counted.
  await act(async () => confirm({ success: false, message: 'expired_token' }))

  expect(poll.mock.lastCall?.[1].aborted).toBe(true)
  expect(screen.queryByRole('alert')).toBeNull()
  button('Use a Personal Access Token instead')

  // Another host without an application ID blocks the sign-in.
  fireEvent.change(screen.getByLabelText('Host'), { target: { value: 'git.example' } })
  expect(button('Sign in with GitHub').disabled).toBe(true)
  // Blanks and capitals must not make the public host look like another one: the button works and
  // the ID field is gone.
  fireEvent.change(screen.getByLabelText('Host'), { target: { value: ' GitHub.com ' } })
  expect([button('Sign in with GitHub').disabled, screen.queryByLabelText('Application ID')]).toEqual([false, null])
})

it.each([
  ['', undefined],
  [' https://GitLab.com/acme/shop ', undefined],
  ['Git.Example.com/GitLab/', 'https://git.example.com/GitLab'],
])('reads the typed host "%s" as the server %s', (host, server) => {
  // For the public host the path is dropped and no address is needed. For another server the host
  // name is lowercased, while the path keeps its case and loses its trailing slash.
  expect(baseUrlOf('gitlab', host)).toBe(server)
})

it('shows why a token is refused', () => {
  renderPage(<Form testResult={{ success: false, message: 'GitHub API returned 401' }} />)
  fireEvent.click(button('Use a Personal Access Token instead'))
  screen.getByText('Connection failed. Check your credentials and try again.')
  // The token is still empty here; one typed into the field reaches the wrapper's state and
  // enables the button.
  expect(button('Test').disabled).toBe(true)
  fireEvent.change(screen.getByLabelText('Personal access token'), { target: { value: 'ghp_1' } })
  expect(button('Test').disabled).toBe(false)
})

it('shows the connected account', () => {
  // The text is checked on the container because the sentence is split over several elements.
  const { container } = renderPage(<Form token="ghp_1" activeAuthMethod="pat" username="ada" onDisconnect={() => {}} />)
  expect(container.textContent).toContain('Connected to github.com as ada via Personal Access Token')
  button('Disconnect')
})
