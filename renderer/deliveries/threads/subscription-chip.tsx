/*
 * Tells beside a thread how the user is subscribed to its agent, and ends the subscription on a
 * click. The mode comes from the inbox state by agent id, and `MODES` turns it into an icon and
 * words.
 */
import type { SubscriptionMode } from '../../../window-bridge/subscriptions.ts'
import type { IconDrawing } from '../../kit/index.ts'
import { useInbox, useInboxStore } from '../inbox-context.ts'
import { SubAlwaysIcon, SubImportantIcon, SubOnceIcon } from './subscription-icons.tsx'

const MODES: Record<SubscriptionMode, { icon: IconDrawing; label: string }> = {
  once: { icon: SubOnceIcon, label: 'once' },
  always: { icon: SubAlwaysIcon, label: 'always' },
  when_important: { icon: SubImportantIcon, label: 'when important' },
}

/** The user is told of this agent's work. */
export function SubscriptionChip({ agentId }: { agentId: string }) {
  const mode = useInbox(({ subscriptions }) => subscriptions.get(agentId)?.mode)
  const { cancelSubscription } = useInboxStore().getState()
  // Without a subscription there is no chip. A mode that `MODES` doesn't list is left out too,
  // since taking it apart below would throw.
  if (!mode || !Object.hasOwn(MODES, mode)) return null
  const { icon: Icon, label } = MODES[mode]
  return (
    <button
      type="button"
      className="thread-row-subscription"
      title="Click to unsubscribe"
      onClick={() => void cancelSubscription(agentId)}
    >
      · <Icon size={10} /> Subscribed {label}
    </button>
  )
}
