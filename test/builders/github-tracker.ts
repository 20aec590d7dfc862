import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from './files'
import { startGitHub } from './github-stand-in'
import type { createTrackedProject } from './tracked-project'

type Project = Pick<Awaited<ReturnType<typeof createTrackedProject>>, 'repository' | 'credentials'>

/** Starts a GitHub stand-in and makes it the project's tracker. Pull requests stay local. */
export async function connectGitHubTracker({ repository, credentials }: Project) {
  const github = await startGitHub({ statuses: ['To Do', 'In Progress', 'AI Review', 'In Review', 'Done'] })
  const { project_owner: name, repo, project_identifier } = github.params
  const workflow = JSON.parse(readFileSync(join(repository.path, '.ivra/workflows.json'), 'utf8'))
  workflow.tracker = { provider: 'github', owner: { name }, repo, projectNumber: Number(project_identifier) }
  writeFiles(repository.path, { '.ivra/workflows.json': JSON.stringify(workflow) })
  await credentials.setCredential({ provider: 'github', credential: github.credential })
  return github
}
