import { type Repository, RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { callsOf } from '@ui/shell'
import { useEffect, useState } from 'react'

/** The user's name in branches, for a project that has none recorded. */
export interface VcsUsername {
  /** As typed so far. */
  input: string
  setInput(input: string): void
  resolving: boolean
  saving: boolean
  save(): Promise<void>
}

const projects = callsOf(RepositoryWindowService)

/** Stores the detected user name, and asks the user only when none is found. */
export function useVcsUsername(repo: Repository | null, onSaved: (repo: Repository) => void): VcsUsername {
  const [input, setInput] = useState('')
  const [resolving, setResolving] = useState(false)
  const [saving, setSaving] = useState(false)
  const nameless = repo?.vcsUsername === '' ? repo : null

  useEffect(() => {
    if (!nameless) return
    let isCurrent = true
    const resolve = async () => {
      const { username } = await projects.resolveVcsUsername({ directoryPath: nameless.directoryPath })
      if (!username) return
      const { repository } = await projects.updateRepository({ id: nameless.id, vcsUsername: username })
      if (!isCurrent) return
      if (repository) onSaved(repository)
      else setInput(username)
    }
    setResolving(true)
    resolve()
      // The user can still type it.
      .catch(() => {})
      .finally(() => isCurrent && setResolving(false))
    return () => {
      isCurrent = false
      setResolving(false)
    }
  }, [nameless, onSaved])

  async function save() {
    const vcsUsername = input.trim()
    if (!repo || !vcsUsername) return
    setSaving(true)
    try {
      const { repository } = await projects.updateRepository({ id: repo.id, vcsUsername })
      if (repository) onSaved(repository)
    } finally {
      setSaving(false)
    }
  }

  return { input, setInput, resolving, saving, save }
}
