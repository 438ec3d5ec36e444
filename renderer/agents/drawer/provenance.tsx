/*
 * Tells who made the agent, when, and how many deliveries it has, and lists the unread ones, which
 * it takes from the list store by the agent's id. It loads nothing itself and shows no list until
 * they have arrived.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { stripMd } from '../../deliveries/plain-text.ts'
import { OneLine } from '../../kit/index.ts'
import { creatorLabel } from '../agent-health.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { formatAgeSince, formatCreatedAt, formatCreatedDate, timeAgo } from '../run-times.ts'

/** Where the agent comes from, and what of its work the user has not read. */
export function Provenance({ agent }: { agent: AgentStatusRow }) {
  const { createdAt, deliveryCount } = agent
  const { useList } = useAgentsPage()
  const deliveries = useList(({ deliveriesByAgent }) => deliveriesByAgent[agent.id])
  // A delivery that the user dismissed is left out although it was never read.
  const unread = deliveries?.filter(({ read, userDismissed }) => !read && !userDismissed) ?? []
  // A stored count of 0 stands; only a missing one falls back to the unread deliveries.
  const count = deliveryCount ?? unread.length
  return (
    <div className="agent-provenance">
      <OneLine>{creatorLabel(agent)}</OneLine>
      <p>
        <bdi title={formatCreatedAt(createdAt)}>{formatCreatedDate(createdAt)}</bdi> · {formatAgeSince(createdAt)} ·{' '}
        {count} {count === 1 ? 'delivery' : 'deliveries'}
      </p>
      {unread.length > 0 && (
        <ul aria-label="Unread deliveries">
          {unread.map(({ id, title, timestamp }) => (
            <li key={id}>
              <OneLine>{stripMd(title)}</OneLine>
              <time>{timeAgo(timestamp)}</time>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
