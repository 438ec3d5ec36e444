/** What of the conversations is new to the user, on whatever page they are: the overview tells of it too. */
import { settle } from '../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../window-bridge/shapes.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { ChatStore } from './chat-store.ts'

type Surroundings = { tarvio: TarvioBridge; chat: ChatStore }

/** Answers what learns when the channels of another organisation were last written to. */
export function followReadState({ tarvio, chat }: Surroundings): () => Promise<void> {
  const { setChatReadState, bumpChannelLastMessageAt } = chat.getState()
  void settle(tarvio.chatReadStateGet()).then((read) => {
    if (!read.ok) return
    const { channels, dms } = read.value
    const later = Object.entries(loadLegacyDmReadAt()).filter(([agentId, time]) => time > (dms[agentId] ?? 0))
    for (const [agentId, time] of later) void settle(tarvio.chatReadStateMarkDm(agentId, time))
    setChatReadState({ channels, dms: { ...dms, ...Object.fromEntries(later) } })
  })
  tarvio.onChatReadStateChanged(setChatReadState)
  tarvio.onChannelMessagePosted(({ channelId, authorKind, createdAt }) => {
    if (authorKind === 'agent') bumpChannelLastMessageAt(channelId, createdAt)
  })
  return async () => {
    const times = await settle(tarvio.channelsListLastMessageTimestamps())
    if (!times.ok) return
    for (const { channelId, lastMessageAt } of times.value) bumpChannelLastMessageAt(channelId, lastMessageAt)
  }
}

/** Until the main process kept them, the page kept these times by itself. */
const LEGACY_KEY = 'tarvio-agent-chat-last-read'

function loadLegacyDmReadAt(): Record<string, number> {
  try {
    const times: unknown = JSON.parse(localStorage.getItem(LEGACY_KEY) || '{}')
    const known = isRecord(times) ? Object.entries(times) : []
    return Object.fromEntries(known.filter((entry): entry is [string, number] => isNumber(entry[1])))
  } catch {
    return {}
  }
}
