import type { createSessionStore } from '../state/session-store.ts'

/** The chat card needs this long to open. */
const OPENING_MS = 50

/** Closes the dashboard and asks in the chat that is open. */
export function askMainChat(sessions: ReturnType<typeof createSessionStore>, prompt: string): void {
  const { closeMarketplace, isExpanded, toggleExpanded } = sessions.getState()
  closeMarketplace()
  if (!isExpanded) toggleExpanded()
  setTimeout(() => sessions.getState().sendMessage(prompt).catch(console.warn), OPENING_MS)
}
