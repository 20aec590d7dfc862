import { execFile } from 'node:child_process'

export interface GitIdentity {
  /** git can be run at all. */
  installed: boolean
  hasUserName: boolean
  hasUserEmail: boolean
}

const IDENTITY = ['config', '--global', '--includes', '--null', '--get-regexp', '^user\\.(name|email)$']

/** Whether git names an author wherever this user works. What a single repository says does not count. */
export function readGitIdentity(gitPath: string): Promise<GitIdentity> {
  return new Promise((resolve) => {
    execFile(gitPath, IDENTITY, { windowsHide: true }, (error, output, complaint) => {
      // Without a complaint, 1 means that neither is set. On a Mac without developer tools `git` does nothing else.
      const missing = typeof error?.code === 'string' || (error?.code === 1 && complaint !== '')
      const isSet = (name: string) =>
        output.split('\0').some((entry) => entry.startsWith(`${name}\n`) && /\n.*\S/.test(entry))
      resolve({ installed: !missing, hasUserName: isSet('user.name'), hasUserEmail: isSet('user.email') })
    })
  })
}

export function readGitVersion(gitPath: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    execFile(gitPath, ['--version'], { windowsHide: true }, (error, output) => {
      const version = output.trim()
      resolve(error ? undefined : (/git version (.*)/.exec(version)?.[1] ?? version))
    })
  })
}
