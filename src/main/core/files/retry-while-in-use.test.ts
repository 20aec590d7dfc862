import { expect, it } from 'vitest'
import { retryBriefly, retryWhileInUse } from './retry-while-in-use'

function createWork(code: string, failures: number) {
  const work = () => {
    if (++work.calls <= failures) throw Object.assign(new Error('Refused'), { code })
  }
  work.calls = 0
  return work
}

it.each([
  { platform: 'win32', code: 'EBUSY', calls: 3 },
  { platform: 'win32', code: 'ENOTEMPTY', calls: 3 },
  { platform: 'win32', code: 'ENOENT', calls: 1 },
  { platform: 'linux', code: 'EACCES', calls: 1 },
] as const)('calls $calls times on $platform when the first two fail with $code', async ({ platform, code, calls }) => {
  const [patient, brief] = [createWork(code, 2), createWork(code, 2)]
  await retryWhileInUse(async () => patient(), platform).catch(() => {})
  try {
    retryBriefly(brief, platform)
  } catch {}
  expect([patient.calls, brief.calls]).toEqual([calls, calls])
})

it('reports what never works', () => {
  expect(() => retryBriefly(createWork('EPERM', Infinity), 'win32')).toThrow('Refused')
})
