import { dirname, join } from 'node:path'
import type { DescMethodUnary, MessageInitShape } from '@bufbuild/protobuf'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { expect, it } from 'vitest'
import { filesWith } from './builders/files'
import { startGitServer } from './builders/git-server'
import { startService } from './builders/http-server'
import { callFromPage } from './builders/page-calls'
import { processesWith } from './builders/processes'
import { createPlace, startProgram } from './builders/program'
import { replacePublicHosts } from './builders/public-hosts'
import { createRepository } from './builders/repository'

it('leaves no token in any file, log, output, error or process argument', async () => {
  const token = 'ghp_NobodyMaySeeThis'
  const repository = await createRepository()
  const { url: githubWeb, passwords } = await startGitServer(dirname(repository.path), token)
  const { url: githubApi } = await startService({ 'GET /user': { login: 'ada' }, 'GET /user/repos': 401 })
  replacePublicHosts({ githubWeb, githubApi })
  const place = createPlace()
  const { window, output, program, exited } = await startProgram(place)
  const page = await window('/startup')
  const seenInArguments = watchProcesses(token)

  const answers: unknown[] = []
  const call = async <M extends DescMethodUnary>(method: M, request: MessageInitShape<M['input']>) => {
    const answer = await callFromPage(page, method, request)
    answers.push(answer)
    return answer
  }
  const { setCredential, testConnection } = CredentialService.method
  await callFromPage(page, setCredential, { provider: 'github', credential: { token } })
  expect(await call(testConnection, { provider: 'github' })).toMatchObject({ success: true, username: 'ada' })
  const cloneUrl = `${githubWeb}/${repository.path.split('/').at(-1)}/.git`
  const destinationPath = join(place.home, 'clone')
  const { cloneRepository } = ReadinessService.method
  expect(await call(cloneRepository, { cloneUrl, destinationPath })).toMatchObject({ success: true })
  expect(passwords.at(-1)).toContain(token)
  expect(await call(cloneRepository, { cloneUrl: `${cloneUrl}-gone`, destinationPath })).toMatchObject({
    success: false,
  })

  program.kill('SIGINT')
  await exited
  expect(seenInArguments()).toBe(false)
  expect(output() + JSON.stringify(answers)).not.toContain(token)
  expect(filesWith(dirname(place.home), token)).toEqual([])
})

/** Looks at every process's command line until the answer is asked for. */
function watchProcesses(text: string): () => boolean {
  let seen = false
  const timer = setInterval(() => {
    seen ||= processesWith(text).length > 0
  }, 5)
  return () => {
    clearInterval(timer)
    return seen
  }
}
