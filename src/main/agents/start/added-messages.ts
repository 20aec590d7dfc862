import type { ContentBlock } from '@shared/agent-sessions'

type Content = string | ContentBlock[]

/**
 * The messages that the user had added to a task that is now begun anew. They are stored in the form of the engine that
 * had the task, and the model may have been changed to one of another engine since.
 */
export function findAddedMessages(stored: unknown[], task: Content = ''): Content[] {
  const contents = (stored as ({ content: Content } | { message: { content: Content } })[]).map((each) =>
    'message' in each ? each.message.content : each.content,
  )
  return JSON.stringify(contents[0]) === JSON.stringify(task) ? contents.slice(1) : []
}
