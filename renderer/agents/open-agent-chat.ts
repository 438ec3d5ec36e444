import { PAGE_MAP } from '../dashboard/pages.ts'
import { useNavigationStore } from '../stores.ts'

/** Null until the pages have such chats. */
export function agentChatOpener(): ((agentId: string) => void) | null {
  if (!PAGE_MAP['agent-chat']) return null
  const { setPendingAgentChatId, setActivePage } = useNavigationStore.getState()
  return (agentId) => {
    setPendingAgentChatId(agentId)
    setActivePage('agent-chat')
  }
}
