import { expect, it } from 'vitest'
import { interrupt } from './builders/interrupt'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'

it('shows what agents do to issues: at once, only in the windows of their project, and after an interruption', async () => {
  const place = await createPlaceWithProjects(['shop', 'blog'])
  const { window } = await startProgram(place)
  const open = async (project: string) => {
    const page = await window(`/repository/${project}`)
    await page.getByRole('button', { name: 'Board', exact: true }).click()
    const toReview = page.getByTestId('dashboard-role-group-human-review')
    await toReview.waitFor()
    const call = await place.connectAgent(project)
    return { page, toReview, inProgress: page.getByTestId('dashboard-cards-worker'), call }
  }
  const shop = await open('shop')
  const blog = await open('blog')
  await blog.call('create_issue', { title: 'Write a post', body: '' })
  await blog.page.getByRole('main').getByText('Write a post').waitFor()

  // Long before any window fetches its board of its own accord, but no test of the machine's speed.
  const soon = { timeout: 5000 }
  const title = 'Add a basket'
  await shop.call('create_issue', { title, body: '' })
  await shop.page.getByRole('main').getByText(title).waitFor(soon)
  await shop.call('add_label', { issue_number: 1, dispatch: true })
  await shop.inProgress.getByText(title).waitFor(soon)
  const items = [{ issue_number: 1, status: 'In Review' }]
  await shop.call('set_issue_status', { status_field_id: '', status_options: {}, items })
  await shop.toReview.getByText(title).waitFor(soon)

  expect(await blog.page.getByRole('main').getByText(title).count()).toBe(0)
  expect(await blog.toReview.getByText('Write a post').count()).toBe(0)

  const reconnect = await interrupt(shop.page)
  await shop.page.getByText('Connection lost').waitFor()
  await shop.call('create_issue', { title: 'Let customers pay later', body: '' })
  await reconnect()
  await shop.page.getByRole('main').getByText('Let customers pay later').waitFor()
  await shop.page.getByText('Connection lost').waitFor({ state: 'hidden' })
})
