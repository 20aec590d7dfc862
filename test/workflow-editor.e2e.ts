import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { beforeAll, expect, it } from 'vitest'
import { findClaudeCode } from './builders/claude-code'
import { startGitHubWithPulls } from './builders/github-pulls-stand-in'
import { startModelServer } from './builders/model-server'
import { callFromPage } from './builders/page-calls'
import { createPlace, installClaudeCode, startProgram } from './builders/program'
import { createRepository } from './builders/repository'
import { acceptAgreement, chooseProjectFolder } from './builders/start-page'

const RULE = 'Run the guardrails after every third edit.'

beforeAll(async () => void (await findClaudeCode()), 600_000)

it.each(['without', 'with'])(
  "puts a saved template into the next agent's prompt, %s an origin",
  async (origin) => {
    const model = await startModelServer(function* ({ system }) {
      yield { tool: 'Read', input: { file_path: 'README.md' } }
      return `Custom: ${system.includes(RULE)}, shipped: ${system.includes('Offer to run the guardrails')}`
    })
    const repository = await createRepository()
    const host = origin === 'with' ? await startGitHubWithPulls() : undefined
    if (host) {
      repository.git('remote', 'add', 'origin', host.hosted.path)
      repository.git('push', '--quiet', '--set-upstream', 'origin', 'main')
      repository.git('remote', 'set-url', 'origin', host.remoteUrl)
    }

    const place = createPlace()
    await installClaudeCode(place, model.url)
    const { window } = await startProgram(place)
    const start = await window('/startup')
    await acceptAgreement(start)
    if (host) {
      const account = { provider: 'github', credential: host.credential }
      await callFromPage(start, CredentialService.method.setCredential, account)
    }
    const { syncIvraDirectory, commitSetupChanges } = IvraDirectoryService.method
    await callFromPage(start, syncIvraDirectory, { directoryPath: repository.path, mergeRecommendedPermissions: true })
    await callFromPage(start, commitSetupChanges, { directoryPath: repository.path })
    await chooseProjectFolder(start, repository.path)
    const page = await window('/repository/')

    await page.getByRole('radiogroup', { name: 'Launch mode' }).getByText('Configure').click()
    await page.getByRole('button', { name: 'Customize Ivra' }).click()
    await page.getByRole('article').getByRole('button', { name: 'Guardrails Prompt' }).press('Enter')
    await page.getByRole('textbox', { name: 'Guardrails Prompt' }).fill(RULE)
    await page.keyboard.press('Tab')
    await page.keyboard.press('Enter')
    await page.getByText(host ? 'A pull request will be created' : 'committed and merged immediately').waitFor()
    await page.getByRole('button', { name: 'Continue' }).press('Enter')
    await page.getByText('Templates saved').waitFor()
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).press('Enter')
    await page.getByRole('radiogroup', { name: 'Launch mode' }).getByText('Configure').click()
    await page.getByRole('button', { name: 'Customize Ivra' }).click()
    if (host) await page.getByText('Applies once its pull request is merged').waitFor()
    expect(await page.getByRole('textbox', { name: 'Guardrails Prompt' }).inputValue()).toBe(RULE)
    await page.getByRole('button', { name: 'New Task' }).first().click()
    host?.hosted.merge(host.hosted.find(1), {})

    await page.getByRole('radiogroup', { name: 'Launch mode' }).getByText('Pair').click()
    await page.getByRole('textbox', { name: 'Task' }).fill('Add a checkout')
    await page.keyboard.press('Enter')
    const answer = page.getByTestId('chat-messages').getByText(/^Custom: \w+, shipped: (true|false)/)
    expect(await answer.textContent({ timeout: 90_000 })).toBe('Custom: true, shipped: false')
  },
  180_000,
)
