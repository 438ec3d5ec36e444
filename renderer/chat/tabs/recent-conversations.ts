/** The stored conversations that can be reopened in a tab. */
import { create } from 'zustand'
import type { ChatConversation } from '../../../window-bridge/chat.ts'
import type { ChatBridge } from '../../../window-bridge/chat-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import type { SessionState } from '../../state/session-store-types.ts'
import type { SessionTab } from '../../state/session-tab.ts'

const MAX_CONVERSATIONS = 30
const MAX_TITLE_LENGTH = 30

type RecentConversations = {
  /** Latest first. */
  conversations: ChatConversation[]
  loading: boolean
  load(): Promise<void>
}

export function createRecentConversations(bridge: Pick<ChatBridge, 'chatListConversations'>) {
  return create<RecentConversations>((set) => ({
    conversations: [],
    loading: false,
    async load() {
      // The old conversations stay in the store during a reload, so a reader must check loading
      // first.
      set({ loading: true })
      const listed = await settle(bridge.chatListConversations(MAX_CONVERSATIONS))
      // A failed read empties the list and looks the same as having no conversations. Both fields
      // change in one step, so nobody sees loading ended with the old list.
      set({ conversations: listed.ok ? listed.value : [], loading: false })
    },
  }))
}

/** Where a conversation goes on whose own folder is not known, when it is reopened from the active tab. */
export function projectPathOf(tab: SessionTab | undefined, { staticInfo }: Pick<SessionState, 'staticInfo'>): string {
  const folder = tab?.workingDirectory
  // A folder marked as chosen goes first, then the home path. A folder that was not chosen is used
  // only when no home path is known, and "~" is the last resort.
  return (tab?.hasChosenDirectory && folder) || staticInfo?.homePath || folder || '~'
}

export function folderName(path: string): string | null {
  // Skips the empty parts that slashes leave: "/home/ada/site/" gives "site", and "/" gives null.
  return path.split('/').findLast(Boolean) ?? null
}

export function resumedTitle(title: string | null, folder: string | null): string {
  if (!title) return folder ?? 'Resumed'
  // The three dots count towards the limit, so the cut leaves room for them.
  return title.length > MAX_TITLE_LENGTH ? `${cutText(title, MAX_TITLE_LENGTH - 3)}...` : title
}
