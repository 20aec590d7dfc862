import { beforeAll } from 'vitest'
import { openCode } from './builders/engines'
import { testInterruptedRuns } from './builders/interrupted-runs'
import { findOpenCode } from './builders/opencode'

beforeAll(async () => void (await findOpenCode()), 600_000)

testInterruptedRuns(openCode)
