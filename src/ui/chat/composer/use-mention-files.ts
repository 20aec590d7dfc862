import { useEffect, useMemo, useRef, useState } from 'react'
import { createMentionFilter, type FileMentionItem } from './suggestions'

/** The worktree's files that match the mention being typed. Each new mention lists them again, as agents add files. */
export function useMentionFiles(worktreePath: string | undefined, filter: string | undefined): FileMentionItem[] {
  const [listing, setListing] = useState<{ worktreePath: string; paths: string[] }>()
  const isOpen = filter !== undefined
  const listed = useRef<string>(undefined)

  useEffect(() => {
    if (!worktreePath || (!isOpen && listed.current === worktreePath)) return
    listed.current = worktreePath
    void WindowBridge.fs
      .listFiles(worktreePath)
      .catch(() => [])
      .then((paths) => listed.current === worktreePath && setListing({ worktreePath, paths }))
  }, [worktreePath, isOpen])

  const search = useMemo(
    () => createMentionFilter(listing && listing.worktreePath === worktreePath ? listing.paths : []),
    [listing, worktreePath],
  )
  return useMemo(() => (filter === undefined ? [] : search(filter)), [search, filter])
}
