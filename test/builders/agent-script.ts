import type { ModelStep } from './model-server'

export type Steps<Result = string> = AsyncGenerator<ModelStep, Result, string>

export const board = { status_field_id: '', status_options: {} }

/** A tool that fails answers with a sentence, and the script then ends its turn with the parser's error. */
export async function* ivra(tool: string, input: object = {}): Steps<ReturnType<typeof JSON.parse>> {
  return JSON.parse(yield { tool: `mcp__havrindel__${tool}`, input })
}

export const bash = (command: string) => ({ tool: 'Bash', input: { command, description: 'Run' } })

export const move = (issue_number: number, status: string, then: object) =>
  ivra('set_issue_status', { ...board, items: [{ issue_number, status }], ...then })
