import { ScrollArea } from '../../kit/index.ts'
import { activeTab, messageText } from '../../state/session-selectors.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { useSessionStore } from '../../stores.ts'

/**
 * The conversation of the active tab. It stands in the chat card, which may be lower than the view would like: its list
 * then takes the height that is left.
 */
export function ConversationView() {
  const messages = useSessionStore((state) => activeTab(state)?.messages)
  return (
    <ScrollArea style={{ minHeight: 80, padding: 16 }}>
      {messages?.map((message) => (
        <Message key={message.id} message={message} />
      ))}
    </ScrollArea>
  )
}

function Message({ message }: { message: TabMessage }) {
  const text = useSessionStore(messageText(message))
  return <p style={{ whiteSpace: 'pre-wrap' }}>{text}</p>
}
