/*
 * Puts together the whole overlay: the questions that may need an answer and the update notice
 * first, then the panels, chat card and composer inside the main area, then the notifications and
 * helpers. It passes no props to these parts and holds no state of its own, so each one finds its
 * data itself.
 */
import { ConfirmationModal } from '../browser/confirmation-modal.tsx'
import { ApprovalModal } from '../chat/approvals/approval-modal.tsx'
import { MarkdownAhead, PageRoot } from '../kit/index.ts'
import { OrbQuestion } from '../orbs/orb-question.tsx'
import { useThemeStore } from '../state/theme.ts'
import { ChatCard } from './chat-card.tsx'
import { ComposerRow } from './composer-row.tsx'
import { Panels } from './panels.tsx'
import { AgentNotifications } from './toasts/agent-notifications.tsx'
import { UpdateToast } from './toasts/update-toast.tsx'
import { OverlayWindow } from './window/overlay-window.tsx'
import './app.css'
import './framed-window.css'

/** What the overlay window shows. */
export function App() {
  // Only the width setting is read here; it reaches the styles as data-wide.
  const isWide = useThemeStore((state) => state.expandedUI)
  return (
    <PageRoot>
      <ApprovalModal />
      <ConfirmationModal />
      <OrbQuestion />
      <UpdateToast />
      <main className="overlay" data-wide={isWide}>
        <Panels />
        <ChatCard />
        <ComposerRow />
      </main>
      <AgentNotifications />
      <OverlayWindow />
      <MarkdownAhead />
    </PageRoot>
  )
}
