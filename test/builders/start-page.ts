import type { Page } from 'playwright-core'
import type { startProgram } from './program'

/** Accepts the agreement, which the start-up page shows at the first start. */
export async function acceptAgreement(start: Page): Promise<void> {
  await start.getByText("I've read and agree to the").click()
  await start.getByRole('button', { name: 'Accept & Continue' }).click()
}

/** Chooses the folder of a new project. In a run without a display, Ivra asks for it in a window of its own. */
export async function chooseProjectFolder(start: Page, directory: string): Promise<void> {
  const dialog = start.context().waitForEvent('page')
  await start.getByRole('button', { name: 'New project' }).click()
  await (await dialog).getByLabel('Folder', { exact: true }).fill(directory)
  await (await dialog).getByRole('button', { name: 'Choose' }).click()
}

/** Adds the first project, with what the start-up page proposes, and answers its window. */
export async function addFirstProject(
  { window }: Pick<Awaited<ReturnType<typeof startProgram>>, 'window'>,
  directory: string,
): Promise<Page> {
  const start = await window('/startup')
  await acceptAgreement(start)
  await chooseProjectFolder(start, directory)
  await start.getByRole('button', { name: 'Add Project' }).click()
  return window('/repository/')
}
