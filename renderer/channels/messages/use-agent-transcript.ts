/*
 * Reads an agent's transcript at once, then every three seconds, and right away when a run is
 * done. Each read builds on the lines in the `known` map, which outlives the hook, and the result
 * goes both there and into the state. Objects of unchanged messages are kept, which spares their
 * groups a redraw.
 */
import { useEffect, useState } from 'react'
import type { AgentTranscriptLine } from '../../../window-bridge/agent-data.ts'
import { settle } from '../../../window-bridge/result.ts'
import { readTranscriptOn } from '../read-transcript-on.ts'
import { type ChatPageMessage, transcriptToMessages } from '../transcript-messages.ts'

const POLL_MS = 3_000

export type StoredChat = { lines: AgentTranscriptLine[]; messages: ChatPageMessage[] }

const NOTHING: StoredChat = { lines: [], messages: [] }

/** The stored part of the chat with an agent. It is asked for again and again, since only the end of an answer is told. */
export function useAgentTranscript(agentId: string, known: Map<string, StoredChat>): ChatPageMessage[] {
  const [{ messages }, setChat] = useState(known.get(agentId) ?? NOTHING)
  useEffect(() => {
    let lastLoad = 0
    let timer: ReturnType<typeof setTimeout>
    const load = async () => {
      clearTimeout(timer)
      // A later load makes earlier ones stale; those stop after their read, storing nothing and
      // setting no timer.
      const thisLoad = ++lastLoad
      const chat = known.get(agentId) ?? NOTHING
      const read = await settle(readTranscriptOn(agentId, { displayMode: 'chat' }, chat.lines))
      if (thisLoad !== lastLoad) return
      // The same array comes back when nothing was added, so identity is enough to tell.
      if (read.ok && read.value !== chat.lines) {
        const lines = read.value
        const grown = { lines, messages: keepUnchanged(chat.messages, toMessages(agentId, lines)) }
        known.set(agentId, grown)
        setChat(grown)
      }
      // Set after the read has settled, even if it failed, so polling goes on and a slow read
      // isn't overtaken by the next poll.
      timer = setTimeout(load, POLL_MS)
    }
    void load()
    const unsubscribe = tarvio.onAgentActivity((activity) => {
      if (activity.agentId === agentId && activity.type === 'run_done') void load()
    })
    return () => {
      // Loads count from 1, so one that is still under way no longer matches and ends quietly.
      lastLoad = 0
      clearTimeout(timer)
      unsubscribe()
    }
  }, [agentId, known])
  return messages
}

/** Every agent's first message has the same id. */
function toMessages(agentId: string, lines: AgentTranscriptLine[]): ChatPageMessage[] {
  return transcriptToMessages(lines).map((message) => ({ ...message, id: `${agentId}:${message.id}` }))
}

/** Only what has changed is drawn anew. */
function keepUnchanged(known: ChatPageMessage[], messages: ChatPageMessage[]): ChatPageMessage[] {
  return messages.map((message, index) => {
    // Compared by position: a message that has moved counts as new.
    const before = known[index]
    const isSame =
      before?.id === message.id && before.content === message.content && before.timestamp === message.timestamp
    return isSame && before.narrationContent === message.narrationContent ? before : message
  })
}
