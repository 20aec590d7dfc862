import { beforeAll } from 'vitest'
import { findClaudeCode } from './builders/claude-code'
import { claudeCodeInTerminal } from './builders/engines'
import { testInterruptedRuns } from './builders/interrupted-runs'

beforeAll(async () => void (await findClaudeCode()), 600_000)

testInterruptedRuns(claudeCodeInTerminal)
