// Claude Code in a terminal runs this before each shell command. The argument is the default branch, in hexadecimal, since
// a shell would interpret some branch names.
import { json } from 'node:stream/consumers'
import { askBeforePush } from '@shared/default-branch-push'
import { askGit } from './ask-git'

const branch = Buffer.from(process.argv[2] ?? '', 'hex').toString()
const { tool_input, cwd } = (await json(process.stdin)) as { tool_input?: { command?: string }; cwd?: string }
const text = tool_input?.command ?? ''
console.log(JSON.stringify(await askBeforePush({ text, branch, directory: cwd, askGit })))
