import { expect, it } from 'vitest'
import { remoteHosts } from '../../../../test/builders/remote-hosts'
import { createTrackedProject } from '../../../../test/builders/tracked-project'
import { saveTemplateChanges } from './template-changes'

const PLAN = '.ivra/custom/templates/plan.md'

it.each(Object.keys(remoteHosts) as (keyof typeof remoteHosts)[])(
  "proposes a changed template on %s with the project's own account",
  async (kind) => {
    const { hosted, remoteUrl, credential } = await remoteHosts[kind]()
    hosted.commit('main', undefined, [{ path: PLAN, content: 'Old plan' }], 'Start')
    const project = await createTrackedProject()
    project.repository.git('remote', 'add', 'origin', remoteUrl)
    await project.credentials.setCredential({ provider: `${kind}:repo:${project.id}`, credential })

    const place = { directoryPath: project.repository.path, repositoryWindowId: project.id }
    const result = await saveTemplateChanges(place, [{ file: 'plan.md', content: 'New plan' }], project)
    expect(result).toEqual({ success: true, prUrl: expect.stringMatching(/\/1$/) })
    expect(hosted.diffOf(hosted.find(1))).toMatch(/-Old plan.*\+New plan/s)
  },
)
