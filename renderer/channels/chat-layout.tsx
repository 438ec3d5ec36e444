/*
 * Puts the sidebar beside one main view, which the chat store's activeTab picks from four, under a
 * header and a banner that stay in place. The dialog for a new channel is mounted only while the
 * channel store has it open. A view is unmounted when its tab is left, so anything that must
 * survive a change of tab is held above it, as the unsaved texts are.
 */
import { useState } from 'react'
import { BrowserActivityPanel } from '../browser/replay/browser-activity-panel.tsx'
import { useChannelStore, useChatStore } from '../stores.ts'
import { ComputerUseBanner } from './computer-use-banner.tsx'
import { ChannelSettingsModal } from './dialogs/channel-settings.tsx'
import { CreateChannelModal } from './dialogs/create-channel.tsx'
import type { UnsavedTexts } from './files/edited-text.ts'
import { FilesPanel } from './files/files-panel.tsx'
import { MainHeader } from './main-header.tsx'
import { MembersPanel } from './members/members-panel.tsx'
import { MessageArea } from './messages/message-area.tsx'
import { ChatSidebar } from './sidebar/chat-sidebar.tsx'
import { useReadMarks } from './use-read-marks.ts'
import './chat-layout.css'

/** The dashboard's page where the user talks with agents, one to one and in channels. */
export function ChatLayout() {
  useReadMarks()
  const isCreating = useChannelStore((state) => state.createModalOpen)
  return (
    <div className="team-chat">
      <ChatSidebar />
      <MainContent />
      {isCreating && <CreateChannelModal />}
      <ChannelSettingsModal />
    </div>
  )
}

function MainContent() {
  const activeTab = useChatStore((state) => state.activeTab)
  /** By conversation. It outlives a look at another one, but not the visit to the page. */
  const [unsaved] = useState(() => new Map<string, UnsavedTexts>())
  return (
    <div className="team-chat-main">
      <MainHeader />
      <ComputerUseBanner />
      {activeTab === 'chat' && <MessageArea />}
      {activeTab === 'members' && <MembersPanel />}
      {activeTab === 'files' && <FilesPanel unsaved={unsaved} />}
      {activeTab === 'browser' && <BrowserActivityPanel />}
    </div>
  )
}
