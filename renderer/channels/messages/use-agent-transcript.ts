import { useEffect, useState } from 'react'
import type { AgentTranscriptLine } from '../../../window-bridge/agent-data.ts'
import { settle } from '../../../window-bridge/result.ts'
import { type ChatPageMessage, transcriptToMessages } from '../transcript-messages.ts'

const POLL_MS = 3_000

export type StoredChat = { lines: AgentTranscriptLine[]; messages: ChatPageMessage[] }

const NOTHING: StoredChat = { lines: [], messages: [] }

/** The stored part of the chat with an agent. It is asked for again and again, since nobody tells when it grows. */
export function useAgentTranscript(agentId: string, known: Map<string, StoredChat>): ChatPageMessage[] {
  const [{ messages }, setChat] = useState(known.get(agentId) ?? NOTHING)
  useEffect(() => {
    let isWanted = true
    let timer: ReturnType<typeof setTimeout>
    const load = async () => {
      const chat = known.get(agentId) ?? NOTHING
      const lines = await readOn(agentId, chat.lines)
      if (!isWanted) return
      if (lines) {
        const grown = { lines, messages: keepUnchanged(chat.messages, toMessages(agentId, lines)) }
        known.set(agentId, grown)
        setChat(grown)
      }
      timer = setTimeout(load, POLL_MS)
    }
    void load()
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [agentId, known])
  return messages
}

/** All lines of the chat, or null when they are those that are known. */
async function readOn(agentId: string, known: AgentTranscriptLine[]): Promise<AgentTranscriptLine[] | null> {
  const ask = (from: number) => settle(tarvio.getAgentTranscript(agentId, { displayMode: 'chat', from }))
  const last = known.at(-1)
  // With the last one that is known, which tells whether this is still the same transcript.
  const answer = await ask(last ? known.length - 1 : 0)
  if (!answer.ok) return null
  const [first, ...added] = answer.value
  if (!last) return first ? answer.value : null
  if (first && first.timestamp === last.timestamp && first.content === last.content) {
    return added.length > 0 ? [...known, ...added] : null
  }
  const anew = await ask(0)
  return anew.ok ? anew.value : null
}

/** Every agent's first message has the same id. */
function toMessages(agentId: string, lines: AgentTranscriptLine[]): ChatPageMessage[] {
  return transcriptToMessages(lines).map((message) => ({ ...message, id: `${agentId}:${message.id}` }))
}

/** Only what has changed is drawn anew. */
function keepUnchanged(known: ChatPageMessage[], messages: ChatPageMessage[]): ChatPageMessage[] {
  return messages.map((message, index) => {
    const before = known[index]
    const isSame =
      before?.id === message.id && before.content === message.content && before.timestamp === message.timestamp
    return isSame && before.narrationContent === message.narrationContent ? before : message
  })
}
