/*
 * Copies the demo application to a temporary folder, fills in the repository's and the board's
 * details, and pushes the result to `main`. The board has to exist by then, since the request
 * carries its ids.
 */
import { cp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProviderCredential } from '@shared/schema/havrindel/v1/credential_pb'
import type { PushDemoTemplateRequest } from '@shared/schema/havrindel/v1/provisioning_pb'
import { DEMO_STATUSES } from './demo-board'
import { cloneUrlOf, fullNameOf, inTemporaryDirectory, runGitCommands } from './demo-repository'

const TEMPLATE_ENDING = '.template'

/** Pushes a filled-in copy of the demo application as the repository's first commit. */
export async function pushDemoTemplate(
  account: ProviderCredential | undefined,
  templatePath: string,
  request: PushDemoTemplateRequest,
): Promise<void> {
  // Built first, so an invalid name is refused before any folder is made.
  const cloneUrl = cloneUrlOf(account, fullNameOf(request.owner, request.repo))
  await inTemporaryDirectory('ivra-demo', async (directory) => {
    // Filling deletes the `.template` files, so it must work on a copy.
    await cp(templatePath, directory, { recursive: true })
    await fillDemoTemplate(directory, placeholderValues(request))
    await runGitCommands(account, directory, [
      ['init', '--initial-branch=main'],
      ['add', '-A'],
      ['commit', '-m', 'Initial commit'],
      ['remote', 'add', 'origin', cloneUrl],
      ['push', 'origin', 'main'],
    ])
  })
}

function placeholderValues(request: PushDemoTemplateRequest): Record<string, string> {
  // STATUS_OPTION_TODO, for instance, gets the id stored under "To Do". A status missing from the
  // request is filled in as empty text.
  const options = DEMO_STATUSES.map(({ name, placeholder }) => [placeholder, request.statusOptions[name] ?? ''])
  return {
    PROJECT_OWNER: request.owner,
    REPO_NAME: request.repo,
    PROJECT_NUMBER: String(request.projectNumber),
    PROJECT_ID: request.projectId,
    STATUS_FIELD_ID: request.statusFieldId,
    ...Object.fromEntries(options),
  }
}

/** Replaces each "<name>.template" below the directory by "<name>", with its `{{KEY}}` placeholders filled in. */
async function fillDemoTemplate(directory: string, values: Record<string, string>): Promise<void> {
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const path = join(directory, entry.name)
    if (entry.isDirectory()) await fillDemoTemplate(path, values)
    if (!entry.isFile() || !path.endsWith(TEMPLATE_ENDING)) continue
    // Unknown keys stay as they are: `{{EPIC_NUMBER}}` is not among the values, and
    // createDemoIssues replaces it in issue texts later. Using a function also keeps a `$` in a
    // value literal.
    const filled = (await readFile(path, 'utf8')).replace(/{{([A-Z_]+)}}/g, (whole, key) => values[key] ?? whole)
    // `workflows.json.template` would become `workflows.json`.
    await writeFile(path.slice(0, -TEMPLATE_ENDING.length), filled)
    await rm(path)
  }
}
