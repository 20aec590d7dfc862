/*
 * Runs the real Claude Code twice against a scripted model, once with the environment of this
 * machine and once with that of a sandbox, and has it carry an issue from creation to merge
 * through the MCP tools. Both runs share one project, bridge and script, so the second builds on
 * the first: issue 2 follows issue 1, and the same file gains a second line. Meanwhile `atHand`
 * and `listed` collect tool names, which the end of the test compares with the tool table before
 * it reads the outcome from the database and Git.
 */
import { join } from 'node:path'
import { tokenOfRun } from '@main/core/settings/run-token'
import { syncIvraDirectory } from '@main/projects/workflow'
import { agentTools } from '@shared/agent-tools/tool-table'
import { beforeAll, expect, it } from 'vitest'
import { buildMcpServer } from './builders/agents'
import { freePort, startBridge } from './builders/bridge'
import { agentEnvironment, findClaudeCode, runClaudeCode } from './builders/claude-code'
import { type ModelScript, startModelServer } from './builders/model-server'
import { createTrackedProject } from './builders/tracked-project'

// Vitest treats a function returned from this hook as cleanup, so `void` drops the result.
beforeAll(async () => void (await findClaudeCode()), 600_000)

const SERVER = 'mcp__havrindel__'
const atHand: string[][] = []

/** Takes an issue from its creation to the merge of its pull request. */
const script: ModelScript = function* ({ request }) {
  // This runs before the first step, so it records what is offered before ToolSearch loads more:
  // one list per run, without the server's prefix.
  atHand.push((request.tools ?? []).flatMap(({ name }) => (name.startsWith(SERVER) ? name.slice(SERVER.length) : [])))
  const ivra = (tool: string, input: object) => ({ tool: SERVER + tool, input })
  const hidden = ['create_issue', 'create_pr', 'merge_pr'].map((tool) => SERVER + tool)
  yield { tool: 'ToolSearch', input: { query: `select:${hidden}` } }
  const { number: issue_number } = JSON.parse(yield ivra('create_issue', { title: 'Greet', body: 'Say hello' }))
  const board = { status_field_id: '', status_options: {} }
  const claim = { issue_number, expected_status: 'To Do', new_status: 'In Progress' }
  yield ivra('check_and_set_status', { ...board, items: [claim] })
  yield ivra('post_issue_comment', { issue_number, body: 'On it' })

  // `>>` appends, so the second run has a change to commit too. `-q` keeps the commit's summary
  // out of the output, which becomes the pull request's head and must be the branch name alone.
  const command = 'echo hello >> greeting.txt; git add greeting.txt; git commit -qm Greet; git branch --show-current'
  const head = yield { tool: 'Bash', input: { command, description: 'Commit' } }
  const pr = { title: 'ISSUE - Greet', head, base: 'main', body: `Closes #${issue_number}` }
  const { number: pr_number } = JSON.parse(yield ivra('create_pr', pr))
  const { merged } = JSON.parse(yield ivra('merge_pr', { pr_number }))
  yield ivra('set_issue_status', { ...board, items: [{ issue_number, status: 'Done' }] })
  return merged ? 'Merged' : 'Not merged'
}

it('lets Claude Code bring an issue to its end, on this machine and in a sandbox', async () => {
  const project = await createTrackedProject()
  const { bridge, socketPath, setRequestHandler, setLogHandler } = await startBridge()
  const port = await freePort()
  await bridge.startHttp({ port, token: 'secret' })
  setRequestHandler(project.handleRequest)
  const listed: string[][] = []
  setLogHandler(({ content }) => {
    const { result } = content as { result?: { tools?: { name: string }[] } }
    if (result?.tools) listed.push(result.tools.map(({ name }) => name))
  })
  const model = await startModelServer(script)

  const mcpServer = await buildMcpServer()
  const onThisMachine = (tab: string) => ({
    HAVRINDEL_MCP_SERVER: mcpServer,
    HAVRINDEL_SOCKET: socketPath,
    TAB_ID: tab,
  })
  // The token is made for one tab from the token that the HTTP server was started with.
  const inSandbox = (tab: string) => ({
    HAVRINDEL_MCP_SERVER: '.ivra/scripts/mcp-bridge-shim',
    IVRA_BRIDGE_URL: `http://127.0.0.1:${port}`,
    IVRA_BRIDGE_TOKEN: tokenOfRun('secret', { tabId: tab }),
    IVRA_TAB_ID: tab,
  })
  for (const place of [onThisMachine, inSandbox]) {
    const { id, worktreePath } = await project.createTab('Agent', 'worker')
    await syncIvraDirectory({ directoryPath: worktreePath, resourcesPath: join(import.meta.dirname, '../resources') })
    // By default Claude Code has its tool search only with Anthropic's own API.
    const environment = { ...agentEnvironment(model.url), ENABLE_TOOL_SEARCH: 'true' }
    expect(await runClaudeCode(worktreePath, { ...environment, ...place(id) })).toBe('Merged')
  }

  const alwaysLoaded = agentTools.flatMap(({ name, _meta }) => (_meta ? name : [])).sort()
  expect(atHand.map((names) => names.sort())).toEqual([alwaysLoaded, alwaysLoaded])
  // Over both runs the log must show a single tool list, in the table's order and without internal
  // tools.
  expect(listed).toEqual([agentTools.flatMap(({ name, internal }) => (internal ? [] : name))])
  // Both sides above follow the table, so only this number notices a tool that has vanished from
  // it.
  expect(listed[0]).toHaveLength(55)
  const { connection, repository } = project
  // `group_concat` would join several comments with commas, so 'On it' also means one comment per
  // issue.
  expect(
    connection.queryAll(
      `SELECT number, title, name AS status, (SELECT group_concat(body) FROM local_comments WHERE issue_number = number) AS comments
       FROM local_issues JOIN local_issue_statuses ON local_issue_statuses.id = status_id ORDER BY number`,
    ),
  ).toEqual([1, 2].map((number) => ({ number, title: 'Greet', status: 'Done', comments: 'On it' })))
  expect(
    connection.queryAll(
      'SELECT issue.issue_number, status FROM local_pull_requests JOIN issue_pull_request AS issue ON pr_number = number',
    ),
  ).toEqual([1, 2].map((issue_number) => ({ issue_number, status: 'merged' })))
  expect(repository.git('show', 'main:greeting.txt')).toBe('hello\nhello')
})
