/** Keeps what browsers do for agents and the main chat, run by run. The chat card, which is always there, sees to it. */
import { useEffect } from 'react'
import { MAIN_CHAT_BROWSER_AGENT_ID } from '../../../window-bridge/browser.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import type { BrowserCard, ChatState } from '../../channels/chat-store.ts'
import { useAgentFeedStore, useChatStore } from '../../stores.ts'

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

/** Nobody tells when a browser is done with. The picture of an agent's last action may come after the agent has ended. */
function completeStaleCards() {
  const { browserCards, completeBrowserCard } = useChatStore.getState()
  const { agents } = useAgentFeedStore.getState()
  for (const { agentId, runId, status, latestAt } of Object.values(browserCards)) {
    if (status !== 'active') continue
    const agent = agents.find(({ id }) => id === agentId)
    const isOfMainChat = agentId === MAIN_CHAT_BROWSER_AGENT_ID
    const isDone = isOfMainChat || (agent !== undefined && agent.status !== 'running')
    const quietMs = isOfMainChat ? STALE_AFTER_MS : STALE_CHECK_MS
    if (isDone && Date.now() - latestAt >= quietMs) completeBrowserCard(runId)
  }
}

/** The run of the main chat that began last, those before the others that still go on. */
export function mainChatCard({ browserCards }: Pick<ChatState, 'browserCards'>): BrowserCard | undefined {
  const latest = Object.values(browserCards)
    .filter(({ agentId }) => agentId === MAIN_CHAT_BROWSER_AGENT_ID)
    .sort((one, other) => other.startedAt - one.startedAt)
  return latest.find(({ status }) => status === 'active') ?? latest[0]
}
