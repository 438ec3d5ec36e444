import { AnimatePresence } from 'motion/react'
import { useLayoutEffect, useRef } from 'react'
import { MainChatBrowser } from '../../browser/computer-panel/main-chat-browser.tsx'
import { useBrowserCards } from '../../browser/computer-panel/use-browser-cards.ts'
import { ScrollArea } from '../../kit/index.ts'
import { workingFolder } from '../../state/session/changes.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { isBusy, type SessionTab } from '../../state/session-tab.ts'
import { useSessionStore } from '../../stores.ts'
import { PermissionCard, PermissionDeniedCard, PlanApprovalCard } from '../decisions/index.ts'
import { FirstModel } from '../models/first-model.tsx'
import { MessageList } from './message-list.tsx'
import { pinToEnd } from './pinned-scroll.ts'
import { useSpokenAnswer } from './speak-answer.ts'
import { StatusStrip } from './status-strip.tsx'
import { QueuedMessage } from './user-message.tsx'
import './conversation-view.css'

/**
 * The conversation of the active tab. It stands in the chat card, which may be lower than the view would like: its list
 * then takes the height that is left.
 */
export function ConversationView() {
  const tab = useSessionStore(activeTab)
  const isExpanded = useSessionStore((state) => state.isExpanded)
  useBrowserCards()
  if (!tab) return null
  const isBegun = tab.messages.length > 0
  return (
    <>
      {isBegun ? (
        <Conversation key={tab.id} tab={tab} />
      ) : (
        <div className="conversation-empty">
          <FirstModel />
        </div>
      )}
      <MainChatBrowser isInSight={isExpanded} isHidden={!isBegun} />
    </>
  )
}

function Conversation({ tab }: { tab: SessionTab }) {
  const list = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const prompt = tab.messages.findLast(({ role }) => role === 'user')
  const askedId = isBusy(tab) ? prompt?.id : undefined
  useSpokenAnswer(list, isBusy(tab))
  useLayoutEffect(() => pinToEnd(list.current!, content.current!), [])
  useLayoutEffect(() => {
    const element = list.current!
    if (!askedId) return
    element.scrollTop = element.scrollHeight // whoever asks wants to see the answer
    element.dispatchEvent(new Event('scroll')) // a list that was too short to move is at its end too
  }, [askedId])
  return (
    <div className="conversation">
      <ScrollArea className="conversation-list" ref={list}>
        <div ref={content}>
          <MessageList messages={tab.messages} status={tab.status} list={list} />
          <Waiting tab={tab} />
          <FirstModel />
        </div>
      </ScrollArea>
      <StatusStrip {...tab} />
    </div>
  )
}

/** What waits for the user's decision, and prompts that wait for their turn. */
function Waiting({ tab }: { tab: SessionTab }) {
  const { id, permissionQueue, pendingPlan, permissionDenied, claudeSessionId, queuedPrompts } = tab
  const state = useSessionStore.getState()
  const [permission] = permissionQueue
  return (
    <AnimatePresence initial={false}>
      {permission && (
        <PermissionCard key="permission" tabId={id} permission={permission} queueLength={permissionQueue.length} />
      )}
      {pendingPlan && <PlanApprovalCard key="plan" tabId={id} plan={pendingPlan} />}
      {permissionDenied && (
        <PermissionDeniedCard
          key="denied"
          tools={permissionDenied.tools}
          sessionId={claudeSessionId}
          projectPath={workingFolder(state, tab)}
          onDismiss={() => state.dismissPermissionDenied(id)}
        />
      )}
      {queuedPrompts.map((prompt, index) => {
        // The first one leaves without moving the others, and the same prompt may wait twice.
        const sameAfterIt = queuedPrompts.slice(index + 1).filter((other) => other === prompt).length
        return <QueuedMessage key={`${sameAfterIt} ${prompt}`} content={prompt} />
      })}
    </AnimatePresence>
  )
}
