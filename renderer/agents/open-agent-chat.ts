/*
 * Opens the chat page for an agent, storing its id before the page changes so the chat finds it
 * there.
 */
import { useNavigationStore } from '../stores.ts'

export function openAgentChat(agentId: string) {
  const { setPendingAgentChatId, setActivePage } = useNavigationStore.getState()
  setPendingAgentChatId(agentId)
  setActivePage('agent-chat')
}
