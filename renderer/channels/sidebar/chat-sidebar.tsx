/*
 * Lays out the search field above the lists of channels and agents. The search text lives in the
 * chat store and goes down to both lists, which filter with `matchesSearch` from here.
 */
import { ScrollArea, SearchField } from '../../kit/index.ts'
import { useChatStore } from '../../stores.ts'
import { AgentDMList } from './agent-dm-list.tsx'
import { ChannelList } from './channel-list.tsx'

/** Every conversation that the user can open. */
export function ChatSidebar() {
  const search = useChatStore((state) => state.sidebarSearch)
  // Taken without a subscription, since an action is no state to draw.
  const { setSidebarSearch } = useChatStore.getState()
  return (
    <nav className="team-chat-sidebar" aria-label="Conversations">
      <header>
        <h2>Tarvio</h2>
        <SearchField value={search} onChange={setSidebarSearch} placeholder="Search…" />
      </header>
      <ScrollArea className="team-chat-lists">
        <ChannelList search={search} />
        <AgentDMList search={search} />
      </ScrollArea>
    </nav>
  )
}

/** A space looks for names with a space. */
export function matchesSearch({ name }: { name: string }, search: string): boolean {
  // An empty search matches each name. Case is ignored on both sides: "AN" finds "Dana".
  return name.toLowerCase().includes(search.toLowerCase())
}
