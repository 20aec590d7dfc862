import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { create, toJsonString } from '@bufbuild/protobuf'
import { buildDefaultWorkflow } from '@main/projects/workflow/default-workflow'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { OwnerType, TrackerConfigSchema, WorkflowSchemaSchema } from '@shared/schema/havrindel/v2/workflow_pb'
import Database from 'better-sqlite3'
import type { Locator, Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { findClaudeCode } from './builders/claude-code'
import { filesWith } from './builders/files'
import { startGitHub } from './builders/github-stand-in'
import { startModelServer } from './builders/model-server'
import { OAUTH_ENV, startOAuthServer } from './builders/oauth-stand-in'
import { createPlaceWithProjects } from './builders/open-projects'
import { callFromPage } from './builders/page-calls'
import { ENTRY, environmentOf, installClaudeCode, type Place, startProgram } from './builders/program'
import { replacePublicHosts } from './builders/public-hosts'
import { Reply } from './builders/stand-in'

beforeAll(async () => void (await findClaudeCode()), 600_000)

const button = (scope: Page | Locator, name: string) => scope.getByRole('button', { name, exact: true })

async function storedAccounts(page: Page) {
  return (await callFromPage(page, CredentialService.method.getCredentials, {})).credentials?.providers ?? {}
}

/** Registers the OAuth applications, and installs a "system browser" that only notes what it is asked to open. */
async function prepareSignIns(place: Place) {
  // Another test's Ivra may hold the usual port.
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  place.env = { ...place.env, IVRA_OAUTH_CALLBACK_PORT: `${(probe.address() as AddressInfo).port}` }
  probe.close()
  const list = join(place.home, 'opened')
  writeFileSync(list, '')
  writeFileSync(join(place.dataDir, '.env'), OAUTH_ENV)
  for (const opener of ['xdg-open', 'open']) {
    writeFileSync(join(place.home, 'bin', opener), `#!/bin/sh\necho "$1" >> "${list}"\n`, { mode: 0o755 })
  }
  let seen = 0
  const opened = () => readFileSync(list, 'utf8').split('\n').filter(Boolean)
  return {
    async nextOpened(): Promise<string> {
      await expect.poll(() => opened().length).toBeGreaterThan(seen)
      return opened()[seen++] ?? ''
    },
    /** As a link of the URL scheme. */
    async returnTo({ pathname, search }: URL) {
      const args = [ENTRY, '--data-dir', place.dataDir, `ivra:/${pathname}${search}`]
      await once(spawn(process.execPath, args, { env: environmentOf(place), stdio: 'ignore' }), 'exit')
    },
  }
}

it('connects accounts in the settings, and stores none that was refused, cancelled or cut off', async () => {
  const server = await startOAuthServer()
  server.tokens.add('confidential-typed')
  server.addRoutes({
    'GET /rest/api/3/myself': ({ headers }) =>
      headers.authorization === `Basic ${btoa('ada@example.com:confidential-typed')}`
        ? { displayName: 'Ada' }
        : new Reply(401),
  })
  replacePublicHosts(server.hosts)
  const place = await createPlaceWithProjects(['shop'])
  const browser = await prepareSignIns(place)
  const { window, output } = await startProgram(place)
  const project = await window('/repository/shop')
  const openAccounts = async (section: string) => {
    await project.evaluate((name) => WindowBridge.openSettings('integrations', undefined, name), section)
    return window(`/settings?tab=integrations&section=${section}`)
  }
  const page = await openAccounts('github')
  const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click()

  for (const name of ['GitHub', 'GitLab']) {
    await tab(name)
    await button(page, `Sign in with ${name}`).click()
    await page.getByRole('link', { name: `${server.url}/device` }).click()
    expect(await browser.nextOpened()).toBe(`${server.url}/device`)
    await button(page, '← Back').click()
    // Nobody may redeem the cancelled code any more.
    server.decideDevices('granted')
    const issued = server.tokens.size

    await button(page, `Sign in with ${name}`).click()
    await page.getByText('Waiting for authorization…').waitFor()
    server.decideDevices('access_denied')
    await page.getByText('The sign-in was declined in the browser.').waitFor()

    await button(page, 'Try again').click()
    await page.getByText('Waiting for authorization…').waitFor()
    server.decideDevices('granted')
    await page.getByText(`as ada via ${name} OAuth`).waitFor()
    expect(server.tokens.size).toBe(issued + 1)
  }

  await tab('Linear')
  await button(page, 'Sign in with Linear').click()
  const abandoned = await browser.nextOpened()
  await button(page, 'Cancel').click()
  await button(page, 'Sign in with Linear').click()
  const refused = await browser.nextOpened()
  await browser.returnTo(server.decideAuthorization(abandoned, 'granted'))
  await browser.returnTo(server.decideAuthorization(refused, 'access_denied'))
  await page.getByText('The sign-in was declined in the browser.').waitFor()
  expect(server.grants('authorization_code')).toEqual([])
  await button(page, 'Retry').click()
  await browser.returnTo(server.decideAuthorization(await browser.nextOpened(), 'granted'))
  await page.getByText('Connected as ada via Linear OAuth').waitFor()

  await tab('Jira')
  await page.getByLabel('Jira Site URL').fill(server.url)
  await page.getByLabel('Email Address').fill('ada@example.com')
  await page.getByLabel('Jira API Token').fill('confidential-mistyped')
  await button(page, 'Test Connection').click()
  await page.getByText('Connection failed. Check your credentials and try again.').waitFor()
  expect((await storedAccounts(project)).jira).toMatchObject({ token: '', username: 'ada@example.com' })
  await page.getByLabel('Jira API Token').fill('confidential-typed')
  await page.keyboard.press('Enter')
  await page.getByText('Connected as ada@example.com via API Token').waitFor()

  await tab('GitLab')
  await button(page, 'Disconnect').click()
  await page.getByLabel('Host').fill('gitlab.com')
  await button(page, 'Use a Personal Access Token instead').click()
  await page.getByLabel('Personal access token').fill('confidential-typed')
  const answerTest = await new Promise<() => void>((onAsked) => {
    server.intercept(() => new Promise<void>((answer) => onAsked(answer)))
    void button(page, 'Test').click()
  })
  await page.close()
  answerTest()
  await (await openAccounts('gitlab')).getByRole('button', { name: 'Sign in with GitLab' }).waitFor()
  expect(Object.keys(await storedAccounts(project)).sort()).toEqual(['github', 'jira', 'linear'])

  expect(output()).not.toContain('confidential-')
  expect(filesWith(dirname(place.home), 'confidential-')).toEqual([join(place.dataDir, '.env')])
}, 180_000)

it("connects a project's own accounts, and dispatches on after renewing an expired token once", async () => {
  const github = await startGitHub({ statuses: ['To Do', 'In Progress', 'AI Review', 'In Review', 'Done'] })
  const server = await startOAuthServer(github.tokens)
  replacePublicHosts({ ...server.hosts, githubApi: github.url })
  github.addIssue({ title: 'Greeting', labels: [] })
  const place = await createPlaceWithProjects(['shop'])
  const browser = await prepareSignIns(place)
  const prompts: string[] = []
  const model = await startModelServer(function* ({ prompt }) {
    prompts.push(prompt)
    yield { tool: 'mcp__havrindel__im_finished_ivra', input: { status_message: 'Seen' } }
    return 'Finished'
  })
  await installClaudeCode(place, model.url)
  const database = new Database(join(place.dataDir, 'havrindel.db'))
  const directory = database.prepare('SELECT directory_path FROM repositories').pluck().get() as string
  // An issue starts only in a worktree, which this tab lacks. The program makes new ones.
  database.exec('DELETE FROM repository_window_tab')
  database.close()
  const workflow = buildDefaultWorkflow('Shop', 'main')
  const owner = { name: 'acme', type: OwnerType.ORGANIZATION }
  workflow.tracker = create(TrackerConfigSchema, {
    provider: 'github',
    owner,
    repo: 'shop',
    projectNumber: 7,
    label: 'ivra',
  })
  writeFileSync(join(directory, '.ivra', 'workflows.json'), toJsonString(WorkflowSchemaSchema, workflow))

  const { window, output } = await startProgram(place)
  const page = await window('/repository/shop')
  await button(page.getByRole('dialog'), 'Open Settings').click()
  const settings = await window('/settings')
  await button(settings, 'Use a Personal Access Token instead').click()
  await settings.getByLabel('Personal access token').fill('github-secret')
  await settings.keyboard.press('Tab')
  await settings.getByText('as ada via Personal Access Token').waitFor()
  await settings.close()

  await button(page, 'Settings').click()
  await page.getByRole('menuitem', { name: 'Project Settings' }).click()
  const section = (name: string) => page.getByRole('dialog').getByRole('region', { name, exact: true })
  await button(section('GitHub'), 'Use a different account for this project').click()
  await button(section('GitHub'), 'Use a Personal Access Token instead').click()
  await section('GitHub').getByLabel('Personal access token').fill('confidential-mistyped')
  await button(section('GitHub'), 'Test').click()
  await section('GitHub').getByText('Connection failed. Check your credentials and try again.').waitFor()
  await button(section('Linear'), 'Sign In').click()
  await button(section('Linear'), 'For this project').click()
  await browser.returnTo(server.decideAuthorization(await browser.nextOpened(), 'granted'))
  await section('Linear').getByText('Project credentials').waitFor()
  // The reload that followed has left the other section's form alone.
  expect(await section('GitHub').getByLabel('Personal access token').inputValue()).toBe('confidential-mistyped')
  expect(Object.keys(await storedAccounts(page)).sort()).toEqual(['github', 'linear:repo:shop'])

  await button(section('GitHub'), '← Back').click()
  await button(section('GitHub'), 'Sign in with GitHub').click()
  await page.getByText('Waiting for authorization…').waitFor()
  server.decideDevices('granted')
  await section('GitHub').getByText('Project credentials').waitFor()
  await page.getByPlaceholder('Change tracker...').click()
  await page.getByRole('option', { name: 'Linear' }).click()
  await page.getByText('Connect to Linear?').waitFor()
  await page.keyboard.press('Escape')
  await page.getByText('Connect to Linear?').waitFor({ state: 'hidden' })
  await page.getByRole('dialog').getByRole('button').first().click()

  await button(page, 'Board').click()
  await page.getByRole('main').getByText('Greeting').waitFor()
  github.tokens.clear()
  github.addIssue({ title: 'Farewell' })
  await page.getByRole('button', { name: /^Refresh/ }).click()
  await expect.poll(() => prompts.join('\n'), { timeout: 90_000 }).toMatch(/^\[route:work].*Farewell/s)
  expect(server.grants('refresh_token')).toHaveLength(1)

  expect(output()).not.toContain('confidential-')
  expect(filesWith(dirname(place.home), 'confidential-')).toEqual([join(place.dataDir, '.env')])
}, 180_000)
