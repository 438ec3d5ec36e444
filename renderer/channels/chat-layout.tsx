import { useChatStore } from '../stores.ts'
import { MainHeader } from './main-header.tsx'
import { MessageArea } from './messages/message-area.tsx'
import { ChatSidebar } from './sidebar/chat-sidebar.tsx'
import { useReadMarks } from './use-read-marks.ts'
import './chat-layout.css'

/** The dashboard's page where the user talks with agents, one to one and in channels. */
export function ChatLayout() {
  useReadMarks()
  return (
    <div className="team-chat">
      <ChatSidebar />
      <MainContent />
    </div>
  )
}

function MainContent() {
  const activeTab = useChatStore((state) => state.activeTab)
  return (
    <div className="team-chat-main">
      <MainHeader />
      {activeTab === 'chat' && <MessageArea />}
    </div>
  )
}
