import type { createSessionStore } from '../state/session-store.ts'

/** The chat card needs this long to open. */
const OPENING_MS = 50

/** Closes the dashboard and asks in the chat that is open. */
export function askMainChat(sessions: ReturnType<typeof createSessionStore>, prompt: string): void {
  const { closeMarketplace, toggleExpanded } = sessions.getState()
  closeMarketplace()
  if (!sessions.getState().isExpanded) toggleExpanded() // a window with a frame has opened it as the dashboard closed
  setTimeout(() => sessions.getState().sendMessage(prompt).catch(console.warn), OPENING_MS)
}
