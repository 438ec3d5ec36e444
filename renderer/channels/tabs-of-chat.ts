/** What the page shows of a conversation. */
import type { ChatTab } from './chat-store.ts'

/**
 * `ChatTab` limits the values, so an unknown tab doesn't compile.
 */
type TabOption = { value: ChatTab; label: string }

export const CHANNEL_TABS: TabOption[] = [
  { value: 'chat', label: 'Chat' },
  { value: 'members', label: 'Members' },
  { value: 'files', label: 'Files' },
]
/**
 * Differs from the channel's tabs in the second place: the browser instead of the members.
 */
export const AGENT_TABS: TabOption[] = [
  { value: 'chat', label: 'Chat' },
  { value: 'browser', label: 'Browser' },
  { value: 'files', label: 'Files' },
]
export const EMPTY_TABS: TabOption[] = [{ value: 'chat', label: 'Chat' }]
