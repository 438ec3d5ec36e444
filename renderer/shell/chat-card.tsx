/*
 * Draws the chat as one surface that is either an open card or a collapsed strip of tabs. The
 * session store's isExpanded decides the look, the level, the busy sign and where the sharing pill
 * sits.
 */
import { StatusBar } from '../chat/composer/status-bar.tsx'
import { ConversationView } from '../chat/conversation/index.ts'
import { TabStrip } from '../chat/tabs/tab-strip.tsx'
import { Still, Surface } from '../kit/index.ts'
import { isActiveTabBusy } from '../state/session-selectors.ts'
import { useSessionStore } from '../stores.ts'
import { SharingPill, useIsSharing } from './sharing-pill.tsx'
import './chat-card.css'

/** Closed, it shows the tabs alone and lies partly behind the composer. */
export function ChatCard() {
  const isExpanded = useSessionStore((state) => state.isExpanded)
  const ghostMode = useSessionStore((state) => state.ghostMode)
  // Followed in both states, but shown on the surface only while the card is open.
  const isBusy = useSessionStore(isActiveTabBusy)
  const isSharing = useIsSharing()
  // The conversation stays mounted when the card is closed, so opening it does not build it anew.
  // inert then keeps focus and clicks out of the folded part. The pill is shown here only while
  // closed; ComposerRow shows it while open.
  return (
    <div className="chat-card" data-expanded={isExpanded}>
      {isSharing && !isExpanded && <SharingPill on="card" />}
      <Surface
        className="chat-card-surface"
        look={isExpanded ? 'card' : 'collapsed-card'}
        level={isExpanded ? 'openCard' : 'content'}
        busy={isExpanded && isBusy}
        ghost={ghostMode}
        role="region"
        aria-label="Chat"
      >
        <TabStrip />
        <div className="chat-card-fold" inert={!isExpanded}>
          <div>
            <div className="chat-card-body">
              <Still>
                <ConversationView />
              </Still>
              <StatusBar />
            </div>
          </div>
        </div>
      </Surface>
    </div>
  )
}
