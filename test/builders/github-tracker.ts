import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from './files'
import { startGitHubWithPulls } from './github-pulls-stand-in'
import { startGitHub } from './github-stand-in'
import type { createTrackedProject } from './tracked-project'

type Project = Pick<Awaited<ReturnType<typeof createTrackedProject>>, 'repository' | 'credentials'>

const statuses = ['To Do', 'In Progress', 'AI Review', 'In Review', 'Done']

/** Starts a GitHub stand-in and makes it the project's tracker. Pull requests stay local. */
export async function connectGitHubTracker({ repository, credentials }: Project) {
  return connect({ repository, credentials }, await startGitHub({ statuses }))
}

/** Starts a GitHub stand-in that is the project's tracker and its origin. */
export async function connectGitHub({ repository, credentials }: Project) {
  const github = await startGitHubWithPulls({ statuses })
  repository.git('push', '--quiet', github.hosted.path, 'main')
  repository.git('remote', 'add', 'origin', github.remoteUrl)
  repository.git('update-ref', 'refs/remotes/origin/main', 'main')
  return connect({ repository, credentials }, github)
}

async function connect<GitHub extends Awaited<ReturnType<typeof startGitHub>>>(
  { repository, credentials }: Project,
  github: GitHub,
): Promise<GitHub> {
  const { project_owner: name, repo, project_identifier } = github.params
  const workflow = JSON.parse(readFileSync(join(repository.path, '.ivra/workflows.json'), 'utf8'))
  workflow.tracker = { provider: 'github', owner: { name }, repo, projectNumber: Number(project_identifier) }
  writeFiles(repository.path, { '.ivra/workflows.json': JSON.stringify(workflow) })
  await credentials.setCredential({ provider: 'github', credential: github.credential })
  return github
}
