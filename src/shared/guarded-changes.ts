/** Runs git in a directory. Answers what it printed, without the last line break; empty when it has failed. */
export type AskGit = (directory: string, ...args: string[]) => Promise<string>

interface Script {
  text: string
  /** The default branch; empty when agents may change it without asking. */
  branch: string
  /** The directory in which the script starts; unknown for one that runs in a sandbox. */
  directory: string | undefined
  askGit: AskGit
  /** Whether the user decides about pushes into another branch of origin. */
  isGuardedBranch(branch: string): Promise<boolean>
}

interface State {
  directory: string | undefined
  /** The branch that the script has checked out itself. */
  branch?: string
  /** Whether the script has made a repository, mostly in a temporary folder whose name is unknown here. */
  hasInitialized?: boolean
  /** Git's aliases, as far as the script sets them. */
  aliases: Map<string, string>
}

/** Commands that run the rest of their arguments. */
const WRAPPERS = new Set(
  'builtin command do else env exec if nice nohup setsid stdbuf sudo then time timeout until while xargs ! {'.split(
    ' ',
  ),
)
const SHELL = /^(ba|da|k|z)?sh$/
/** Options of git, `git push` and `git merge` whose value is the next word. */
const WITH_VALUE = /^(-[CFXcmos]|--(git-dir|work-tree|namespace|push-option|receive-pack|exec|repo))$/
const MAX_DEPTH = 5

/**
 * Finds a branch that a shell script of an agent pushes into, and that only the user decides about. For the default
 * branch, merges count too. Files that the script runs, such as those of a build, stay unread.
 */
export async function findGuardedPush(script: Script): Promise<string | undefined> {
  const { branch, askGit, isGuardedBranch } = script
  const isNamed = script.text
    .toLowerCase()
    .split(/[^\w/.-]+/)
    .includes(branch.toLowerCase())
  const ask = async (place: string | undefined, ...args: string[]) => (place ? askGit(place, ...args) : '')
  const found: string[] = []
  await read(script.text, { directory: script.directory, aliases: new Map() }, 0)
  return found.find(Boolean)

  async function read(text: string, state: State, depth: number): Promise<void> {
    if (depth > MAX_DEPTH) return
    const { commands, substitutions } = parse(text)
    for (const command of commands) await readCommand(command, state, depth)
    for (const inner of substitutions) await read(inner, { ...state }, depth + 1)
  }

  async function readCommand(command: string[], state: State, depth: number): Promise<void> {
    const start = command.findIndex((word) => !/^\w+=/.test(word))
    const isProgram = (word: string) => /^(git|gh|glab|eval)$/.test(nameOf(word)) || SHELL.test(nameOf(word))
    const at = WRAPPERS.has(command[start] ?? '') ? command.findIndex(isProgram) : start
    const [program = '', ...args] = at < 0 ? [] : command.slice(at)
    const name = nameOf(program)
    if (name === 'cd' || name === 'pushd') {
      const [path] = args.filter((arg) => !arg.startsWith('-'))
      state.directory = enter(state.directory, path)
    }
    if (name === 'eval') await read(args.join(' '), state, depth + 1)
    if (SHELL.test(name)) await read(args[args.findIndex((arg) => /^-\w*c$/.test(arg)) + 1] ?? '', state, depth + 1)
    if (/^(gh|glab) (pr|mr) merge\b/.test([name, ...args].join(' '))) found.push(branch)
    if (command[start] === 'xargs' && isNamed && readOptions(args).rest[0] === 'push') found.push(branch)
    if (name === 'git') await readGit(args, state, depth)
  }

  async function readGit(words: string[], state: State, depth: number): Promise<void> {
    const { options, rest } = readOptions(words)
    let place = state.directory
    for (const [option, value] of options) {
      if (option === '-C') place = enter(place, value)
      if (option === '-c') noteAlias(state, value.split('='))
    }
    const [command = '', ...args] = rest
    if (command === 'config') noteAlias(state, args.slice(args.findIndex((arg) => arg.startsWith('alias.'))))
    if (command === 'checkout' || command === 'switch') state.branch = checkedOut(args)
    if (command === 'init') state.hasInitialized = true
    if (command === 'push') return readPush(args, { ...state, directory: place })
    if (branch && bringsOthers(rest, branch) && (await isOnDefault(place, state))) found.push(branch)

    const alias = state.aliases.get(command) ?? (command && (await ask(place, 'config', '--get', `alias.${command}`)))
    if (!alias || depth > MAX_DEPTH) return
    if (alias.startsWith('!')) return read([alias.slice(1), ...args].join(' '), { ...state }, depth + 1)
    return readGit([...(parse(alias).commands[0] ?? []), ...args], state, depth + 1)
  }

  /** Usually true in the project's own folder. An agent's test repository may have a branch of the same name. */
  async function isOnDefault(place: string | undefined, state: State): Promise<boolean> {
    const [current, ...lists] = await Promise.all([
      ask(place, 'branch', '--show-current'),
      ...[place, script.directory].map((directory) => ask(directory, 'worktree', 'list', '--porcelain')),
    ])
    const [here = [], own] = lists.map((list) => list.split('\n'))
    // git refuses to check out a branch that another worktree has.
    const isTaken = here.includes(`branch refs/heads/${branch}`)
    const hasSwitched = state.branch === branch && !isTaken && !state.hasInitialized
    return Boolean(place) && (current === branch || hasSwitched) && here[0] === own?.[0]
  }

  async function readPush(words: string[], { directory, branch: current }: State): Promise<void> {
    const { options, rest } = readOptions(words, true)
    const [remote, ...refs] = rest
    const has = (pattern: RegExp) => options.some(([option]) => pattern.test(option))
    if (has(/^(-n|--dry-run)$/) || (refs.length === 0 && has(/^--tags$/))) return
    if (has(/^--(all|branches|mirror)$/)) found.push(branch)
    const upstream = refs.length > 0 ? '' : await ask(directory, 'rev-parse', '--abbrev-ref', `${current ?? ''}@{push}`)
    const head = upstream.replace(/^[^/]*\//, '') || (current ?? (await ask(directory, 'branch', '--show-current')))
    const isToOrigin = /^origin(\/|$)/.test(remote ?? (upstream || 'origin'))
    for (const ref of refs.length > 0 ? refs : ['HEAD']) {
      const target = (ref.split(':').at(-1) ?? '').replace(/^\+/, '').replace(/^(refs\/)?heads\//, '')
      const isVariable = /[$`]/.test(target)
      const name = isVariable || target === 'HEAD' || target === '@' ? head : target
      // ":" alone stands for all branches that both sides have.
      const isAny = target === '' || target.includes('*') || (isVariable && isNamed)
      if (isAny || name.toLowerCase() === branch.toLowerCase()) found.push(branch)
      else if (name && isToOrigin && !isVariable && (await isGuardedBranch(name))) found.push(name)
    }
  }
}

export const PUSH_WARNING = 'This changes the branch'
const OF_OTHERS = ', which no agent has made.'

/** The branch that a warning is about, unless it is the default one. */
export const othersBranchOf = (warning = ''): string | undefined =>
  warning.endsWith(OF_OTHERS) ? warning.slice(PUSH_WARNING.length + 2, -OF_OTHERS.length - 1) : undefined

/** The answer of a hook that Claude Code runs before a shell command. */
export async function askBeforePush(script: Script) {
  const isGuardedBranch = (name: string) => script.isGuardedBranch(name).catch(() => false)
  const branch = await findGuardedPush({ ...script, isGuardedBranch })
  if (!branch) return {}
  const isOthers = branch !== script.branch
  const permissionDecisionReason = `${PUSH_WARNING} "${branch}"${isOthers ? OF_OTHERS : '.'}`
  return {
    hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'ask', permissionDecisionReason },
  } as const
}

/** Splits a script into its commands, and those into words without their quotes. */
function parse(script: string): { commands: string[][]; substitutions: string[] } {
  const commands: string[][] = [[]]
  const substitutions: string[] = []
  let word: string | undefined
  const endWord = () => {
    if (word !== undefined) commands.at(-1)?.push(word)
    word = undefined
  }
  const tokens =
    /(\\\n|(?<=^|\s)#.*|\s*\d?(?:&>>?|[<>]+&?)\s*[^\s;&|()]*)|\\([\s\S])|'([^']*)'|"((?:\\[\s\S]|[^"\\])*)"|(\$\([^()]*(?:\([^()]*\)[^()]*)*\)|`[^`]*`)|([\n;&|()]+)|([^\S\n]+)|([\s\S])/g
  for (const match of withoutDocuments(script).matchAll(tokens)) {
    const [, , escaped, literal, quoted, substitution, separator, blank, character] = match
    const text = escaped ?? literal ?? quoted?.replace(/\\([$`"\\])/g, '$1') ?? substitution ?? character
    if (text !== undefined) word = (word ?? '') + text
    else if (separator !== undefined || blank !== undefined) endWord()
    if (separator !== undefined) commands.push([])
    for (const [, inner = ''] of (quoted ?? substitution ?? '').matchAll(/(?:\$\(|`)([\s\S]*)[)`]/g)) {
      substitutions.push(inner)
    }
  }
  endWord()
  return { commands: commands.filter(({ length }) => length > 0), substitutions }
}

/** Drops here-documents, such as commit messages, unless a shell runs them. */
function withoutDocuments(script: string): string {
  return script.replace(/^(.*)<<-?\s*(['"]?)(\w+)\2(.*)\n[\s\S]*?\n\s*\3\b/gm, (whole, before, _quote, _name, after) =>
    /\b(ba|da|k|z)?sh\b/.test(before + after) ? whole : before + after,
  )
}

/** Git's own options come before its command, those of a command also between its arguments. */
function readOptions(words: string[], everywhere = false): { options: [string, string][]; rest: string[] } {
  const options: [string, string][] = []
  const rest: string[] = []
  for (let index = 0; index < words.length; index++) {
    const word = words[index] ?? ''
    if (!word.startsWith('-') || (rest.length > 0 && !everywhere)) rest.push(word)
    else options.push([word, WITH_VALUE.test(word) ? (words[++index] ?? '') : ''])
  }
  return { options, rest }
}

/** The branch after a checkout; undefined when only git knows, or when the command takes files. */
function checkedOut(args: string[]): string | undefined {
  const created = args.findIndex((arg) => /^(-[bBcC]|--create|--force-create|--orphan)$/.test(arg))
  if (created >= 0) return args[created + 1]
  const names = args.filter((arg) => !arg.startsWith('-') || arg === '-')
  return names.length === 1 && !args.includes('--') && names[0] !== '-' ? names[0] : undefined
}

/** Whether a command merges anything but the branch's own newer commits, such as those of origin. */
function bringsOthers([command, ...args]: string[], branch: string): boolean {
  const { rest } = readOptions(args, true)
  const merged = command === 'merge' ? rest : command === 'pull' ? rest.slice(1) : []
  return merged.some((ref) => !/^@\{u(pstream)?\}$/.test(ref) && !`/${ref}`.endsWith(`/${branch}`))
}

function noteAlias({ aliases }: State, [name = '', ...value]: string[]): void {
  if (name.startsWith('alias.')) aliases.set(name.slice('alias.'.length), value.join(' '))
}

/** Without the variables of the shell, such a path is unknown, and mostly the one that the script is in. */
function enter(directory: string | undefined, path = ''): string | undefined {
  if (!directory || !path || /[$`~]|^-/.test(path)) return directory
  return /^([a-z]:)?[\\/]/i.test(path) ? path : `${directory}/${path}`
}

const nameOf = (program: string) => program.replace(/^.*[\\/]|\.exe$/gi, '')
