// @vitest-environment happy-dom
import { cleanNotifications, notificationsStore } from '@mantine/notifications'
import { expect, it, onTestFinished } from 'vitest'
import { mainProcess } from '../../../test/builders/page-main-process'
import { openInBrowser } from './open-in-browser'

it('tells the user when no browser opens a page', async () => {
  onTestFinished(() => cleanNotifications())
  mainProcess.answer('openExternal', () => Promise.reject(new Error('No program could be found')))
  openInBrowser('https://ivra.test')
  await expect
    .poll(() => notificationsStore.getState().notifications)
    .toMatchObject([{ title: 'The page could not be opened', message: 'No program could be found' }])
})
