// A plug-in for OpenCode servers. OpenCode takes the instructions from the user's latest message. After a summary of the
// conversation it goes on with a message of its own, which has none.

interface Session {
  sessionID: string
}

export const InstructionsPlugin = async () => {
  /** The latest ones of each session. */
  const instructions = new Map<string, string>()
  /** Sessions whose summary is being written, for which the model needs none. */
  const summarizing = new Set<string>()
  return {
    async 'chat.message'({ sessionID }: Session, { message }: { message: { system?: string } }) {
      if (message.system) instructions.set(sessionID, message.system)
    },
    async 'experimental.session.compacting'({ sessionID }: Session) {
      summarizing.add(sessionID)
    },
    async 'experimental.text.complete'({ sessionID }: Session) {
      summarizing.delete(sessionID)
    },
    async 'experimental.chat.system.transform'({ sessionID }: Session, { system }: { system: string[] }) {
      const text = instructions.get(sessionID)
      if (text && !summarizing.has(sessionID) && !system.some((each) => each.includes(text))) system[0] += `\n${text}`
    },
  }
}
