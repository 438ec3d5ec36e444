import { useOrgPositions } from '../stores.ts'
import './role-badge.css'

const LABELS = { executive: 'EXEC', chief: 'CHIEF', manager: 'MGR' }

/** Marks who has a seat in the organisation; nothing beside all others. */
export function RoleBadge({ agentId }: { agentId?: string | undefined }) {
  const role = useOrgPositions(({ seats }) => (agentId && Object.hasOwn(seats, agentId) ? seats[agentId] : undefined))
  if (!role) return null
  return (
    <span className="role-badge" data-role={role} role="img" aria-label={`role: ${role}`}>
      {LABELS[role]}
    </span>
  )
}
