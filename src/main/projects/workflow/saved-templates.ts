import { basename } from 'node:path'
import { git } from '@main/core/git/git'
import type { TemplateChange } from '@shared/command-templates'
import type { ResolveWorkBase } from '../remotes/work-base'
import type { NewerTemplates } from './command-file'
import { CUSTOM_TEMPLATE_FOLDER } from './template-changes'

interface Proposal {
  text: string
  prUrl: string
  /** The base's text when the pull request was opened. Once that changes, the base is the newer one. */
  replaces: string | undefined
}

/**
 * Finds the templates that were saved but have not reached the project's own folder: they are in the base, which the
 * user has not pulled or checked out, or in a pull request that was opened during this run. Without them the editor
 * would show the old text, and the next save would undo the previous one.
 */
export function createSavedTemplates(resolveWorkBase: ResolveWorkBase) {
  const proposalsByProject = new Map<string, Map<string, Proposal>>()

  async function noteProposed(directory: string, templates: TemplateChange[], prUrl: string): Promise<void> {
    const { ref } = await resolveWorkBase(directory)
    const proposals = proposalsByProject.get(directory) ?? new Map<string, Proposal>()
    proposalsByProject.set(directory, proposals)
    for (const { file, content } of templates) {
      proposals.set(file, { text: content, prUrl, replaces: await readAt(directory, ref, file) })
    }
  }

  async function findNewer(directory: string): Promise<NewerTemplates> {
    const { ref } = await resolveWorkBase(directory)
    const newer: NewerTemplates = new Map()
    const diff = ['diff', '--name-only', '--no-renames', '-z', `HEAD...${ref}`, '--', CUSTOM_TEMPLATE_FOLDER]
    // git fails when the base does not exist yet.
    const { stdout } = await git(directory, diff, { allow: [0, 128] })
    for (const path of stdout.split('\0').filter(Boolean)) {
      const file = basename(path)
      newer.set(file, { text: await readAt(directory, ref, file) })
    }
    const proposals = proposalsByProject.get(directory)
    for (const [file, { text, prUrl, replaces }] of proposals ?? []) {
      if ((await readAt(directory, ref, file)) === replaces) newer.set(file, { text, prUrl })
      else proposals?.delete(file)
    }
    return newer
  }

  return { noteProposed, findNewer }
}

async function readAt(directory: string, ref: string, file: string): Promise<string | undefined> {
  const { code, stdout } = await git(directory, ['show', `${ref}:${CUSTOM_TEMPLATE_FOLDER}/${file}`], {
    allow: [0, 128],
  })
  return code === 0 ? stdout : undefined
}
