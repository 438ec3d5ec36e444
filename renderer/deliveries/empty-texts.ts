/** What the inbox says where it has nothing to list. `<name>` stands for the agent whose deliveries are looked for. */
import { type IconDrawing, icons } from '../kit/index.ts'
import type { InboxMode } from './threads/delivery-threads.ts'

/**
 * The two `OfAgent` texts are shown while the page is filtered by agent. Only `titleOfAgent` has
 * its `<name>` replaced; in a hint it would appear as written.
 */
type EmptyTexts = { icon: IconDrawing; title: string; hint: string; titleOfAgent: string; hintOfAgent: string }

/**
 * Submissions are left out because the page shows their own list before it looks here. A mode
 * added to `InboxMode` does not compile until it has texts.
 */
export const EMPTY_TEXTS: Record<Exclude<InboxMode, 'submissions'>, EmptyTexts> = {
  inbox: {
    icon: icons.inbox,
    title: 'No deliveries yet',
    titleOfAgent: 'No deliveries from <name>',
    hint: 'Agent results will appear here when they finish tasks',
    hintOfAgent: 'Click Archive to see archived deliveries, or clear the filter',
  },
  sent: {
    icon: icons.dispatch,
    title: 'No sent messages yet',
    titleOfAgent: 'No messages sent to <name>',
    hint: 'Compose or reply to an agent and your messages will appear here',
    hintOfAgent: 'Compose or reply to an agent and your messages will appear here',
  },
  history: {
    icon: icons.history,
    title: 'No archived deliveries',
    titleOfAgent: 'No archived deliveries from <name>',
    hint: 'Archived deliveries show up here',
    hintOfAgent: 'Click Inbox to see active deliveries, or clear the filter',
  },
}
