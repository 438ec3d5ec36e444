import { useEffect, useState } from 'react'
import { settle } from '../../../window-bridge/result.ts'
import { type ChatPageMessage, transcriptToMessages } from '../transcript-messages.ts'

const POLL_MS = 3_000

/** The stored part of the chat with an agent. It is asked for again and again, since nobody tells when it grows. */
export function useAgentTranscript(agentId: string, known: Map<string, ChatPageMessage[]>): ChatPageMessage[] {
  const [messages, setMessages] = useState(known.get(agentId) ?? [])
  useEffect(() => {
    let isWanted = true
    let timer: ReturnType<typeof setTimeout>
    let length = -1
    const load = async () => {
      const transcript = await settle(tarvio.getAgentTranscript(agentId))
      if (!isWanted) return
      // A transcript only grows, so that one of the same length is the same.
      if (transcript.ok && transcript.value.length !== length) {
        length = transcript.value.length
        // Every agent's first message has the same id.
        const loaded = transcriptToMessages(transcript.value).map((message) => ({
          ...message,
          id: `${agentId}:${message.id}`,
        }))
        known.set(agentId, loaded)
        setMessages(loaded)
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
