// A plug-in for the OpenCode server on this machine, which runs it in its own process.
import { findGuardedPush } from '@shared/default-branch-push'
import { askGit } from './ask-git'

interface Rule {
  permission: string
  pattern: string
  action: string
}

interface OpenCode {
  client: { session: { get(request: { path: { id: string } }): Promise<{ data?: { permission?: Rule[] } }> } }
  directory: string
}

interface ShellCall {
  command?: string
  workdir?: string
}

export const IvraPlugin = async ({ client, directory }: OpenCode) => ({
  /** Agents could approve their own requests with it. */
  async 'shell.env'(_: unknown, { env }: { env: Record<string, string> }) {
    env.OPENCODE_SERVER_PASSWORD = ''
  },

  /** The session's rules make OpenCode ask before a plain push into the default branch. Other forms are refused. */
  async 'tool.execute.before'(
    { tool, sessionID }: { tool: string; sessionID: string },
    { args: { command: text = '', workdir } }: { args: ShellCall },
  ) {
    if (tool !== 'bash' || !/git|gh|glab/.test(text)) return
    const { data } = await client.session.get({ path: { id: sessionID } })
    const rules = (data?.permission ?? []).filter(({ permission }) => permission === 'bash')
    const rule = rules.findLast(({ pattern }) => BRANCH_RULE.test(pattern))
    const branch = BRANCH_RULE.exec(rule?.pattern ?? '')?.[1]
    if (!branch || rule?.action === 'allow') return
    const parts = text.replace(QUOTED, '$1$1').split(/[;&|\n]/)
    if (rules.some(({ pattern }) => parts.some((part) => toExpression(pattern).test(part.trim())))) return
    const script = { text, branch, directory: workdir || directory, askGit, isGuardedBranch: async () => false }
    if (!(await findGuardedPush(script))) return
    throw new Error(
      `This changes the branch "${branch}", which only the user decides. They are asked when the command is a plain "git push origin HEAD:${branch}", or when you merge with Ivra's tool merge_pr.`,
    )
  },
})

/** The first of Ivra's rules for pushes. */
const BRANCH_RULE = /^git push \* ([^?]+) \*$/

/** A quoted text of several words, which may be a script of its own. */
const QUOTED = /(['"])[^'"]*\s[^'"]*\1/g

/** As OpenCode matches them. */
function toExpression(pattern: string): RegExp {
  const escaped = pattern.replace(/[.+^${}()|[\]\\]/g, String.raw`\$&`).replaceAll('*', '.*')
  return new RegExp(`^${escaped.replaceAll('?', '.').replace(/ \.\*$/, '( .*)?')}$`, 's')
}
