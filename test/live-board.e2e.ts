import { expect, it } from 'vitest'
import { createPlaceWithProjects } from './builders/open-projects'
import { startProgram } from './builders/program'

it('shows at once what agents do to issues, and only in the windows of their project', async () => {
  const place = await createPlaceWithProjects(['shop', 'blog'])
  const { window } = await startProgram(place)
  const open = async (project: string) => {
    const page = await window(`/repository/${project}`)
    const toReview = page.getByTestId('dashboard-role-group-human-review')
    await toReview.waitFor()
    const call = await place.connectAgent(project)
    return { page, toReview, inProgress: page.getByTestId('dashboard-cards-worker'), call }
  }
  const shop = await open('shop')
  const blog = await open('blog')
  await blog.call('create_issue', { title: 'Write a post', body: '' })
  await blog.page.getByText('Write a post').waitFor()

  const delays: number[] = []
  const expectSoon = async (shown: { waitFor(): Promise<void> }) => {
    const answered = performance.now()
    await shown.waitFor()
    delays.push(performance.now() - answered)
  }
  const title = 'Add a basket'
  await shop.call('create_issue', { title, body: '' })
  await expectSoon(shop.page.getByText(title))
  await shop.call('add_label', { issue_number: 1, dispatch: true })
  await expectSoon(shop.inProgress.getByText(title))
  const items = [{ issue_number: 1, status: 'In Review' }]
  await shop.call('set_issue_status', { status_field_id: '', status_options: {}, items })
  await expectSoon(shop.toReview.getByText(title))
  expect(Math.max(...delays)).toBeLessThan(300)

  expect(await blog.page.getByText(title).count()).toBe(0)
  expect(await blog.toReview.getByText('Write a post').count()).toBe(0)
})
