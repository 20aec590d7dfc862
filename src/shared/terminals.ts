/** What a window asks for when it opens a tab's terminal. */
export interface PtySpawnRequest {
  tabId: string
  cwd: string
  shell?: string
  args?: string[]
  env?: Record<string, string>
  /** Runs `shell` itself instead of an interactive shell. */
  directExec?: boolean
  resumeSessionId?: string
  shellType?: string
  runtime?: string
}

export interface MessageWithImages {
  text: string
  images: { mimeType: string; base64: string }[]
}
