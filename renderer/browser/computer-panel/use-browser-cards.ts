/** Keeps what browsers do for agents and the main chat, run by run. The chat card, which is always there, sees to it. */
import { useEffect } from 'react'
import { isText } from '../../../window-bridge/shapes.ts'
import type { BrowserCard, ChatState } from '../../channels/chat-store.ts'
import { useChatStore } from '../../stores.ts'

/** The main chat is no agent. Its browser goes by this name. */
const MAIN_CHAT_BROWSER_AGENT_ID = 'mcp-agent'
const STALE_AFTER_MS = 12_000
const STALE_CHECK_MS = 2_000

export function useBrowserCards() {
  useEffect(() => {
    const { upsertBrowserCard, completeBrowserCard } = useChatStore.getState()
    const leave = tarvio.onBrowserActivityUpdate((update) => {
      if (!isText(update?.runId)) return
      if (update.status === 'active') upsertBrowserCard(update)
      else completeBrowserCard(update.runId)
    })
    const timer = setInterval(completeStaleCards, STALE_CHECK_MS)
    return () => {
      clearInterval(timer)
      leave()
    }
  }, [])
}

/** Nobody tells when the main chat has done with its browser. */
function completeStaleCards() {
  const { browserCards, completeBrowserCard } = useChatStore.getState()
  for (const { agentId, runId, status, latestAt } of Object.values(browserCards)) {
    const isStale = status === 'active' && Date.now() - latestAt >= STALE_AFTER_MS
    if (agentId === MAIN_CHAT_BROWSER_AGENT_ID && isStale) completeBrowserCard(runId)
  }
}

/** The run of the main chat that began last, those before the others that still go on. */
export function mainChatCard({ browserCards }: Pick<ChatState, 'browserCards'>): BrowserCard | undefined {
  const latest = Object.values(browserCards)
    .filter(({ agentId }) => agentId === MAIN_CHAT_BROWSER_AGENT_ID)
    .sort((one, other) => other.startedAt - one.startedAt)
  return latest.find(({ status }) => status === 'active') ?? latest[0]
}
