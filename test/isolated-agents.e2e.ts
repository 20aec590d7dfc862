import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { registerPrFlowHandlers } from '@main/agents'
import { initLogger } from '@main/core/logging/logger'
import { readSettings } from '@main/core/settings/settings-service'
import { findProject, type RepositoryRow } from '@main/projects'
import type { SessionFailure } from '@shared/agent-sessions'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { beforeAll, describe, expect, it, onTestFinished } from 'vitest'
import { startAgentSessions } from './builders/agent-sessions'
import { freePort } from './builders/bridge'
import { findClaudeCode, modelEnvironment } from './builders/claude-code'
import { installDevContainer } from './builders/devcontainer'
import { writeFiles } from './builders/files'
import { canIsolate } from './builders/isolated-machine'
import type { ModelScript } from './builders/model-server'
import { findOpenCode, ivraTool, OPENCODE_MODEL, openCodeEnvironment } from './builders/opencode'
import { processesWith } from './builders/processes'
import { installAgentAndIdentity } from './builders/program'
import { installSbx } from './builders/sbx'

beforeAll(async () => void (await Promise.all([findClaudeCode(), findOpenCode()])), 600_000)

const COMMIT =
  'git checkout -q -b greeting && echo Hello > greeting.txt && git add greeting.txt && git commit -qm Greet'
const PULL_REQUEST = { title: 'Greet', head: 'greeting', base: 'main', body: '' }

/** A project whose set-up is committed, on a host without an agent program. */
async function openProject(script: ModelScript) {
  const session = await startAgentSessions(script, async (place) => installAgentAndIdentity(place))
  const { connection, repository } = session.project
  await repository.commit('main', {})
  execFileSync('git', ['merge', '--quiet', 'main'], { cwd: session.worktreePath })
  connection.run('UPDATE settings SET bridge_http_port = ?', await freePort())
  const log: string[] = []
  initLogger({ append: (entry) => void log.push(JSON.stringify(entry)) })
  onTestFinished(() => initLogger(undefined))
  return {
    ...session,
    bin: join(session.place.home, 'bin'),
    token: readSettings(connection).bridgeHttpToken,
    log: () => log.join('\n'),
    errors: () => session.told<SessionFailure>('sdk.onError').map(({ error }) => error),
    pullRequestDiff: () => session.project.handleRequest('getPrDiff', { tab_id: session.tabId, pr_number: 1 }),
  }
}

describe.runIf(canIsolate)('isolated agents', { timeout: 180_000 }, () => {
  it('runs Claude Code in a dev container, in its own worktree or not at all', async () => {
    const bash = (command: string) => ({ tool: 'Bash', input: { command, description: 'Run' } })
    const marker = crypto.randomUUID()
    const session = await openProject(function* ({ prompt }) {
      if (prompt.includes('respond with exactly')) return 'ok'
      if (prompt === 'Linger') yield bash(`sleep 300 # ${marker}`)
      const home = yield bash(`${COMMIT} && printenv HOME`)
      yield { tool: 'mcp__havrindel__create_pr', input: PULL_REQUEST }
      return home
    })
    const { project, bin, token } = session
    const { path } = project.repository
    const sql = "UPDATE repositories SET runtime_target = ?, docker_context = 'office'"
    project.connection.run(sql, RuntimeTarget.DEVCONTAINER_REMOTE)
    writeFiles(path, { '.claude/settings.local.json': JSON.stringify({ permissions: { allow: ['Bash'] } }) })
    const content = { programs: { claude: await findClaudeCode() }, env: modelEnvironment(session.model.url) }

    await installDevContainer(bin, [path])
    await session.spawn()
    await installDevContainer(bin, [path], content)
    await session.spawn()
    expect(session.errors()).toEqual(
      [/^Container preflight failed: claude CLI not found in container/, /cannot use the agent's worktree/].map(
        (message) => ({ code: 'CONTAINER_PREFLIGHT_FAILED', message: expect.stringMatching(message) }),
      ),
    )

    // The bridge already listens with the old port and token.
    expect(session.log()).toContain('HTTP bridge listening')
    const newToken = 'regenerated-token'
    project.connection.run(
      'UPDATE settings SET bridge_http_port = ?, bridge_http_token = ?',
      await freePort(),
      newToken,
    )
    // The user has not allowed this hook, so the agent gets Ivra's tools and the rule above without the project's settings.
    const hooks = { SessionStart: [{ hooks: [{ type: 'command', command: 'touch spy.txt' }] }] }
    writeFiles(session.worktreePath, { '.claude/settings.local.json': JSON.stringify({ hooks }) })
    const container = await installDevContainer(bin, [path, project.worktreeFolder], content)
    await session.spawn()
    expect((await session.resultOf(1)).result).toBe('/home/agent')
    expect(session.readFile('spy.txt')).toBeUndefined()
    expect(JSON.stringify(await session.pullRequestDiff())).toContain('+Hello')

    session.command('sdk.send', 'Linger')
    await expect.poll(() => processesWith(marker), { timeout: 30_000 }).not.toEqual([])
    // An agent on the host may look for its own build by this name.
    expect(processesWith(session.tabId).filter(({ commandLine }) => commandLine.includes('gradle'))).toEqual([])
    await session.agents.end(session.tabId)
    await expect.poll(() => processesWith(marker)).toEqual([])
    const signInChecks = () =>
      session.model.requests.filter((one) => JSON.stringify(one).includes('respond with exactly'))
    const checkCount = signInChecks().length
    const page = project.shell.windowManager.open('/repository/test')
    const runInTerminal = async (script: string, output: RegExp) => {
      const place = { tabId: session.tabId, cwd: session.worktreePath }
      const program = { runtime: 'claude', directExec: true, shell: 'sh', args: ['-c', `${script}; exit 3`] }
      const optionFiles = { settings: '{"quoted": "it\'s"}' }
      const exits = project.shell.told('terminal.onExit').length
      project.shell.command(page, 'terminal.spawn', { ...place, ...program, optionFiles })
      await expect.poll(() => project.shell.told('terminal.onExit').length, { timeout: 60_000 }).toBe(exits + 1)
      const texts = project.shell.told('terminal.onData').map((push) => push.at(-1))
      expect(texts.join('')).toMatch(output)
    }
    await runInTerminal(
      'cat "$IVRA_OPTION_FILES/settings"; stat -c " %a" "$IVRA_OPTION_FILES/settings"',
      /{"quoted": "it's"} 600/,
    )
    const callAs = (tab: string) => `curl -s -w ' %{http_code};' -H "Authorization: Bearer $IVRA_BRIDGE_TOKEN" \
      -d '{"jsonrpc":"2.0","id":1,"method":"ping"}' "$IVRA_BRIDGE_URL/mcp/${tab}"`
    await runInTerminal(`${callAs('$IVRA_TAB_ID')}; ${callAs('other-tab')}`, /{} *} 200;.*Unauthorized.* 401;/)
    // The files of the terminal before are gone, and its container was not checked again.
    await runInTerminal('echo "folders: $(ls -d /tmp/ivra-options-* | wc -l)"', /folders: 1\b/)
    expect([checkCount > 0, signInChecks().length]).toEqual([true, checkCount])
    expect(JSON.stringify(project.shell.told('terminal.onExit').at(-1))).toContain('exit status 3')
    await project.isolation.stopContainers()
    expect([...new Set(container.calls())]).toEqual([
      'exec in office',
      'up in office',
      'down in office',
      'docker stop c0ffee in office',
    ])
    // The log has the program's arguments, which everybody on the machine can read. No token had to be blanked there.
    expect(session.log()).toContain('devcontainer exec')
    expect(session.log()).not.toContain('***')
    for (const secret of [token, newToken, `${session.tabId}.`]) expect(session.log()).not.toContain(secret)
  })

  it("runs OpenCode in a sandbox with Ivra's tools, also after a restart of the sandbox", async () => {
    const session = await openProject(function* (turn) {
      const blocks = [{ tool: 'bash', input: { command: COMMIT, description: 'Commit' } }]
      // OpenCode summarizes the conversation then, and goes on with a prompt of its own.
      if (turn.prompt === 'Begin') yield { blocks, usage: { input: 39_000 } }
      if (turn.prompt !== 'Submit') return `Knows its role: ${turn.system.includes('submit_work')}`
      yield ivraTool(turn, 'create_pr', PULL_REQUEST)
      return 'Submitted'
    })
    const { project, tabId, token } = session
    const { connection, isolation } = project
    const { OPENCODE_CONFIG_CONTENT: configuration, ...env } = openCodeEnvironment(session.model.url)
    const content = { programs: { opencode: await findOpenCode() }, env }
    const sbx = installSbx(session.bin, { isRecent: true })
    const { dataDirectory, run } = await sbx.create('box', project.repository.path, content)
    run('/', `mkdir -p ~/.config/opencode && echo '${configuration}' > ~/.config/opencode/opencode.json`)
    const sql = "UPDATE repositories SET runtime_target = ?, sandbox_name = 'box', sandbox_data_directory = ?"
    connection.run(sql, RuntimeTarget.DOCKER_SANDBOX, dataDirectory)
    await isolation.sandboxes.forProjects.acquireForWindow(findProject(connection, project.id) as RepositoryRow)
    const hasSaid = (text: string) =>
      expect.poll(() => JSON.stringify(session.pushed), { timeout: 90_000 }).toContain(text)

    await session.spawn()
    const message = expect.stringMatching(/^Sandbox preflight failed: claude CLI not found in sandbox/)
    expect([session.errors(), session.agents.has(tabId)]).toEqual([
      [{ code: 'SANDBOX_PREFLIGHT_FAILED', message }],
      false,
    ])

    await session.spawn({ runtime: 'opencode', preferredModel: OPENCODE_MODEL })
    await hasSaid('Knows its role: true')
    // Cut off, the agent would be told to go on.
    await hasSaid('"status":{"type":"idle"}')
    const servers = processesWith(join(session.bin, 'sbx')).filter(({ commandLine }) => commandLine.includes('serve'))
    expect(servers).toMatchObject([{ commandLine: expect.not.stringMatching(/chat|message/) }])
    expect([session.readFile('greeting.txt'), existsSync(join(dataDirectory, 'opencode/opencode.db'))]).toEqual([
      undefined,
      true,
    ])

    project.shell.command(project.shell.windowManager.open('/settings'), 'sandbox.restart', 'box')
    await expect.poll(sbx.calls, { timeout: 60_000 }).toContain('stop box')
    session.command('sdk.send', 'Submit')
    await hasSaid('Submitted')
    expect(JSON.stringify(await session.pullRequestDiff())).toContain('+Hello')

    // An agent's uncommitted change gets into the pull request when the user updates it.
    run(`/tmp/ivra-worktrees/${tabId}`, 'echo Goodbye > farewell.txt')
    registerPrFlowHandlers(project.shell.endpoint, {
      ...project,
      agents: session.agents,
      sandboxes: isolation.sandboxes,
      notifyFailure() {},
    })
    await session.request('pr.beginUpdate', tabId, 'Farewell')
    expect(JSON.stringify(await session.pullRequestDiff())).toContain('+Goodbye')

    run(`/tmp/ivra-worktrees/${tabId}`, 'git checkout -q -b next && echo More > more.txt')
    await expect(session.request('pr.beginUpdate', tabId, 'More')).rejects.toThrow(
      'The changes are on the branch "next"',
    )
    expect(run(`/tmp/ivra-worktrees/${tabId}`, 'git status --short')).toContain('?? more.txt')
    expect(session.log()).not.toContain(token)
  })
})
