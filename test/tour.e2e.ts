import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { ProvisioningService } from '@shared/schema/havrindel/v1/provisioning_pb'
import type { Page } from 'playwright-core'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { bash, board, ivra, type Steps } from './builders/agent-script'
import { findClaudeCode } from './builders/claude-code'
import { startDemoGitHub } from './builders/demo-github'
import { startModelServer, type Turn } from './builders/model-server'
import { callFromPage } from './builders/page-calls'
import { createPlace, installClaudeCode, startProgram } from './builders/program'
import { acceptAgreement, chooseProjectFolder } from './builders/start-page'

beforeAll(async () => void (await findClaudeCode()), 600_000)

type Facts = ReturnType<typeof JSON.parse>

/** The first issue's worker asks for a permission, and no worker goes on before `mayFinish`. */
async function* work({ issue, issueKey, taskBranch }: Facts, mayFinish: Promise<void>): Steps {
  const { number: issue_number, title } = issue
  const claim = { issue_number, expected_status: issue.status, new_status: 'In Progress' }
  yield* ivra('check_and_set_status', { ...board, items: [claim] })
  if (issue_number === 3) yield bash('node --test')
  await mayFinish
  const file = `public/feature-${issue_number}.js`
  yield { tool: 'Write', input: { file_path: file, content: `// ${title}` } }
  yield bash(`git add ${file} && git commit -m "feat: ${title}"`)
  const pr = { pr_title: `${issueKey} - ${title}`, pr_head: taskBranch, pr_body: `Closes #${issue_number}` }
  yield* ivra('submit_work', { issue_number, ...pr, handoff_body: 'Ready', status: 'AI Review' })
  return 'Finished'
}

async function* review({ issue, prNumber }: Facts, mayFinish: Promise<void>): Steps {
  await mayFinish
  yield* ivra('merge_pr', { pr_number: prNumber, merge_method: 'squash', delete_branch: true })
  const done = { issue_number: issue.number, body: 'Merged', status: 'Done', end_session: true }
  yield* ivra('complete_subtask_review', { ...board, ...done })
  return 'Finished'
}

async function provisionDemo(page: Page, destinationPath: string): Promise<void> {
  const { method } = ProvisioningService
  const names = { owner: 'acme', repo: 'shop' }
  const { cloneUrl } = await callFromPage(page, method.confirmDemoRepo, { owner: 'acme', name: 'shop' })
  const { $typeName, ...project } = await callFromPage(page, method.createDemoProject, names)
  expect(await callFromPage(page, method.pushDemoTemplate, { ...names, ...project })).toMatchObject({ success: true })
  await callFromPage(page, method.cloneDemoRepo, { cloneUrl, destinationPath })
  await callFromPage(page, method.createDemoIssues, { ...names, ...project, directoryPath: destinationPath })
}

function gate() {
  let open = () => {}
  const opened = new Promise<void>((resolve) => (open = resolve))
  return { open, opened }
}

it('leads through the demo project from the first step to the last, and starts its shop', async () => {
  const github = await startDemoGitHub()
  const [workers, reviewers] = [gate(), gate()]
  const model = await startModelServer(async function* ({ prompt }: Turn) {
    const [, route = '', rest = ''] = /^\[route:([\w-]+)] \w+\s?(.*)/m.exec(prompt) ?? []
    if (route === 'work') return yield* work(JSON.parse(rest), workers.opened)
    if (route === 'review') return yield* review(JSON.parse(rest), reviewers.opened)
    return 'All three features are on this branch. Have a look.'
  })
  const place = createPlace()
  await installClaudeCode(place, model.url)
  place.env = { ...place.env, SHELL: '/bin/sh' }
  // A login shell would drop the test's programs from the PATH.
  writeFileSync(join(place.home, '.profile'), `export PATH="$HOME/bin:${process.env.PATH}"\n`)
  const opened = join(place.home, 'opened')
  for (const opener of ['xdg-open', 'open']) {
    writeFileSync(join(place.home, 'bin', opener), `#!/bin/sh\nprintf %s "$1" > '${opened}'\n`, { mode: 0o755 })
  }
  writeFileSync(opened, '')

  const { window } = await startProgram(place)
  const start = await window('/startup')
  await acceptAgreement(start)
  const account = { provider: 'github', credential: github.credential }
  await callFromPage(start, CredentialService.method.setCredential, account)
  const directory = join(place.home, 'shop')
  await provisionDemo(start, directory)
  await chooseProjectFolder(start, directory)
  // The clone is set up for Ivra already, which leaves only the permissions to ask about.
  await start.getByLabel(/Add default permissions/).uncheck()
  await start.getByRole('button', { name: 'Open Project' }).click()
  const page = await window('/repository/')
  page.setDefaultTimeout(150_000)

  const tour = page.getByRole('dialog', { name: 'Product tour' })
  const shows = (text: string) => tour.getByText(text).waitFor()
  const press = (name: string) => tour.getByRole('button', { name, exact: true }).click()

  await shows('Put your agents to work')
  await press('Get Started')
  await shows("And they're off!")
  const permission = page.getByRole('region', { name: /asks for permission/ })
  await permission.getByText('Run command: node --test').waitFor()
  await page.getByTestId('dashboard-cards-worker').locator('[data-card="issue-4"]').click()
  await shows('The sidebar shows which agents are active')
  await press('Next')

  await shows('Your agents are working.')
  await press('Deny')
  await press('Go back')
  await press('Allow once')
  // A new project has no permissions yet, so every commit asks too.
  const allowing = setInterval(() => {
    const allow = permission.getByRole('button', { name: 'Allow once' }).first()
    allow.dispatchEvent('click', {}, { timeout: 400 }).catch(() => {})
  }, 500)
  onTestFinished(() => clearInterval(allowing))
  workers.open()
  await shows('All done!')
  await expect.poll(() => page.getByRole('main').locator(':focus').count()).toBe(0)
  await press('Next')
  await shows('Your reviewers are checking the code.')
  reviewers.open()

  await shows('Now it is your turn')
  const fetches = gate()
  // The review tab cannot check out its branch before it has found the pull request.
  github.intercept(({ path }) => (path.includes('/pulls') ? fetches.opened : undefined))
  await page.getByTestId('dashboard-role-group-human-review').click()
  await shows('checking out the branch and reading the changes')
  fetches.open()

  await press('Launch Browser')
  await expect.poll(() => readFileSync(opened, 'utf8')).toMatch(/^http:\/\/localhost:3\d{3}/)
  const read = async (path: string) => (await fetch(new URL(path, readFileSync(opened, 'utf8')))).text()
  expect(await read('/')).toContain('Your cart')
  expect(await Promise.all([3, 4, 5].map((number) => read(`/feature-${number}.js`)))).toEqual([
    '// Enable the quantity control',
    '// Add a remove-from-cart button',
    '// Let users choose their shipping',
  ])

  await press('Continue')
  await shows('Hot reload is built in')
  await press('Back')
  await press('Continue')
  expect(await page.getByText(/^Dev Server \d/).count()).toBe(0)
  await press('Next')
  await page.getByRole('dialog', { name: "You're all set!" }).getByRole('button', { name: 'Keep Exploring' }).click()
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
}, 600_000)
