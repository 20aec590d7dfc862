import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from './files'
import type { HostedRepository } from './hosted-repository'
import { environmentOf, type Place } from './program'
import { temporaryFolder } from './temporary-folder'

/** What a repository holds, by names such as "file README.md" and "ref heads/main". */
type Picture = Record<string, string>

/** Branches that Ivra makes for tabs, issue 1 and pull request 1. It deletes them once their tabs no longer need them. */
const BRANCH_OF_IVRA = /\/ivra-\d{14}-[0-9a-f]{6}|review-pr-1-|ISSUE-1-/

const REFORMATTING_HOOK = `#!/bin/sh
for file in $(git diff --cached --name-only --diff-filter=AM -- '*.json'); do
  node -e 'const { readFileSync, writeFileSync } = require("fs")
    const [, file] = process.argv
    writeFileSync(file, JSON.stringify(JSON.parse(readFileSync(file, "utf8")), null, 4) + "\\n")' "$file"
  git add "$file"
done
`

/** A hook of the user, who keeps its address secret. */
export const NOTIFICATION = 'curl -d Done https://notify.example/secret-topic'

const claudeSettings = (hooks?: object) =>
  `${JSON.stringify({ permissions: { allow: ['Bash(npm test)'] }, hooks }, null, 4)}\n`

/**
 * The repository of a developer in the middle of work: with signed commits, a hook that reformats files, an older branch,
 * an unpushed tag, a stash, uncommitted changes, and a file that git lists as modified although nobody has edited it.
 */
export function createUsersRepository(place: Place) {
  const path = temporaryFolder()
  const env = environmentOf(place)
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: path, env, encoding: 'utf8', stdio: 'pipe' }).trimEnd()
  function commit(message: string, files: Record<string, string>) {
    writeFiles(path, files)
    git('add', ...Object.keys(files))
    git('commit', '--message', message)
  }

  git('init')
  const signingKey = join(place.home, 'signing-key')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', signingKey])
  const settings = { 'commit.gpgSign': 'true', 'gpg.format': 'ssh', 'user.signingKey': signingKey }
  for (const [name, value] of Object.entries(settings)) git('config', name, value)
  commit('Begin', {
    'README.md': '# Shop\n',
    'build.bat': 'echo Building\r\n',
    'cart.ts': 'export const cart = []\n',
    'price.ts': 'export const price = 1\n',
    '.claude/settings.json': claudeSettings(),
  })
  // From now on git would commit build.bat with other line endings.
  commit('Check out batch files with the line endings of Windows', { '.gitattributes': '*.bat text eol=crlf\n' })
  git('branch', 'release-1')
  commit('Deliver', { 'delivery.ts': 'export const days = 2\n' })
  git('branch', 'hotfix-3-cart')
  git('tag', 'v2.0', '--message', 'Not released yet')
  writeFiles(path, { 'README.md': '# The shop\n' })
  git('stash', 'push', '--message', 'Another title')

  for (const [name, text] of [
    ['pre-commit', REFORMATTING_HOOK],
    // Fails in worktrees, like one that needs the project's packages.
    ['post-checkout', '#!/bin/sh\necho Checked out\ntest -d .git\n'],
  ] as const) {
    writeFileSync(join(path, '.git', 'hooks', name), text, { mode: 0o755 })
  }
  writeFiles(path, { 'cart.ts': 'export const cart = [1]\n' })
  git('add', 'cart.ts')
  writeFiles(path, {
    'README.md': '# Shop\n\nA draft\n',
    'build.bat': 'echo Building\r\n',
    'notes.txt': 'Ask Grace\n',
    '.claude/settings.json': claudeSettings({
      Notification: [{ hooks: [{ type: 'command', command: NOTIFICATION }] }],
    }),
  })

  /** Takes down everything that is the user's, and the branches and tags of the origin. */
  function takePicture(origin?: HostedRepository): Picture {
    const picture: Picture = {
      'checked out': git('symbolic-ref', 'HEAD'),
      stashes: git('stash', 'list', '--format=%H'),
    }
    function add(kind: string, text: string, entries: RegExp) {
      for (const { groups: { name = '', value = '' } = {} } of text.matchAll(entries)) {
        if (!BRANCH_OF_IVRA.test(name)) picture[`${kind} ${name}`] = value
      }
    }
    const refs = ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads', 'refs/tags', 'refs/ivra']
    for (const name of git('ls-files', '--cached', '--others').split('\n')) {
      if (existsSync(join(path, name))) picture[`file ${name}`] = readFileSync(join(path, name), 'utf8')
    }
    add('status', git('--no-optional-locks', 'status', '--porcelain', '--untracked-files=all'), /^(?<name>.+)$/gm)
    add('index', git('ls-files', '--stage'), /^(?<value>.+)\t(?<name>.+)$/gm)
    add('setting', git('config', '--local', '--list'), /^(?<name>[^=]+)=(?<value>.*)$/gm)
    add('ref', git(...refs), /^(?<value>\S+) refs\/(?<name>.+)$/gm)
    if (origin) add('origin', origin.git(...refs), /^(?<value>\S+) refs\/(?<name>.+)$/gm)
    return picture
  }
  return { path, git, takePicture }
}

/** The names of everything that differs between two pictures. */
export function differencesBetween(before: Picture, after: Picture): string[] {
  const names = Object.keys({ ...before, ...after })
  return names.filter((name) => before[name] !== after[name]).sort()
}
