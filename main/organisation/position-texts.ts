/** What an agent is told of its place and of those around it. */
import { oneLine } from '../../window-bridge/one-line.ts'
import type { OrgPosition, OrgRole } from '../../window-bridge/org-positions.ts'
import type { RegistryDepartment } from '../../window-bridge/organisation.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import { findAgentRole } from '../agents/agent-roles.ts'
import type { AgentPlace } from '../agents/manager/organisation.ts'

const MAX_LISTED_AGENTS = 15
/**
 * From this many active colleagues on, only those who manage their own department are listed from
 * other departments.
 */
const MANY_AGENTS = 20
const MAX_ROLE_LENGTH = 40
const ROLE_LABELS: Record<OrgRole, string> = {
  executive: 'Executive',
  chief: 'Chief',
  manager: 'Manager',
  agent: 'Agent',
}

/**
 * The line on whom to report to is chosen in a fixed order: submitsTo, with its role, comes before
 * all else, then the top position of an executive, then reportsTo with the name alone. Only when
 * none of these applies is the agent told that nobody is above it.
 */
export function buildPositionSection(position: AgentPlace, selfName: string): string {
  const { role, submitsTo, reportsTo, peers, reports } = position
  // Gives an array of one line or none, so that spreading it leaves no empty heading behind.
  const list = (label: string, seats: OrgPosition['peers']) =>
    seats.length > 0 ? [`${label}: ${seats.map((seat) => `${seat.name} (${ROLE_LABELS[seat.role]})`).join(', ')}`] : []
  return [
    '## Your Position',
    '',
    `You are ${selfName}, a ${ROLE_LABELS[role]}${describePlace(position)}.`,
    submitsTo
      ? `You report to: ${submitsTo.name} (${ROLE_LABELS[submitsTo.role]}) — submit completed work to them.`
      : role === 'executive'
        ? 'You sit at the top of the org — there is no one above you.'
        : reportsTo
          ? `You report to: ${reportsTo.name}.`
          : 'You currently report to no one (no manager / chief / executive seat is filled above you).',
    ...list('Your peers', peers),
    ...list('Your reports', reports),
    '',
    'Submission rules:',
    ...submissionRules(position),
  ].join('\n')
}

/**
 * The text begins with a space because it is joined directly to the role, as in "a Chief of the
 * Finance division". A chief without a division name falls through to the department.
 */
function describePlace({ role, divisionName, departmentName }: OrgPosition): string {
  if (role === 'executive') return ' in the Owner office'
  if (role === 'chief' && divisionName) return ` of the ${divisionName} division`
  if (!departmentName) return ''
  return role === 'manager' ? ` of the ${departmentName} department` : ` in the ${departmentName} department`
}

function submissionRules({ role, submitsTo }: OrgPosition): string[] {
  switch (role) {
    case 'agent':
      return [
        `- When done, route your completion to ${submitsTo?.name ?? 'your reviewer'} for review via submit_for_review.`,
        '- They may approve (advances up the chain), reject (you re-run with feedback), or pass-through (skips them up).',
        '- If a delivery is truly direct-to-user, set direct: true on publish_delivery to skip the review chain.',
      ]
    case 'executive':
      return [
        "- Your publish_delivery posts directly to the user's Delivery Inbox. There is no review tier above you.",
        '- Approving an incoming submission finalizes it and posts to the inbox.',
      ]
    // Managers and chiefs share these rules, as both review what comes from below and submit
    // upwards.
    default:
      return [
        '- Incoming submissions from your reports show up via review_delivery. Approve, reject (with feedback), or pass-through.',
        '- Your own publish_delivery routes UP via submit_for_review unless you set direct: true.',
      ]
  }
}

type Colleague = Pick<AgentConfig, 'id' | 'name' | 'status' | 'departmentId' | 'role'>
/**
 * Without a position the whole position section is left out, and the agent is described by its
 * department.
 */
type Surroundings = {
  position: AgentPlace | null
  agents: Colleague[]
  department: Pick<RegistryDepartment, 'name' | 'managerId' | 'agentIds'> | null
  findDepartment: (departmentId: string) => { name: string; managerId: string | null } | null
}

export function buildSelfAwarenessPreamble(config: AgentConfig, surroundings: Surroundings): string {
  const { position, agents, department, findDepartment } = surroundings
  const { id, name, agentRole, role, goal, departmentId } = config
  // An id that matches no agent is shown as it is, so a stale entry in a list does not break the
  // text.
  const nameOf = (agentId: string) => agents.find((agent) => agent.id === agentId)?.name ?? agentId
  const title = findAgentRole(agentRole)?.title ?? (role || 'agent')

  const active = agents.filter((agent) => agent.id !== id && agent.status !== 'stopped')
  const isNear = (agent: Colleague) => agent.departmentId === departmentId
  const managesOwn = (agent: Colleague) => findDepartment(agent.departmentId)?.managerId === agent.id
  // With 19 active colleagues everyone from elsewhere qualifies; with 20, only those who manage
  // their own department do. Colleagues of the same department are not affected by this.
  const far = active.filter((agent) => !isNear(agent) && (active.length < MANY_AGENTS || managesOwn(agent)))
  // Near colleagues come first, so the cut below hits the others. With 12 near and 7 far, all 12
  // and 3 of the far are listed, followed by "...and 4 more agents".
  const eligible = [...active.filter(isNear), ...far]
  const listed = eligible.slice(0, MAX_LISTED_AGENTS).map((agent) => {
    const place = findDepartment(agent.departmentId)?.name ?? 'unassigned'
    return `- ${agent.name} (${cutRole(agent.role)}, ${place}) — ${agent.status}`
  })
  // The manager has a separate line, and the agent need not be told of itself, so neither appears
  // among the teammates.
  const others = (department?.agentIds ?? []).filter((agentId) => agentId !== id && agentId !== department?.managerId)
  // They keep the department that they were promoted from, and its manager would pass for theirs.
  const isAboveDepartments = position?.role === 'executive' || position?.role === 'chief'
  const managerId = department?.managerId
  // An agent that holds the seat itself is marked with "(you)", so it does not look for a manager
  // of the same name.
  const manager = managerId === id ? `${name} (you)` : managerId ? nameOf(managerId) : 'none assigned'
  return [
    ...(position ? [buildPositionSection(position, name), ''] : []),
    ...(isAboveDepartments
      ? []
      : [`You are ${name}, a ${title} in the ${department?.name ?? 'unassigned'} department.`]),
    `Your goal: ${goal?.trim() || 'none set'}`,
    '',
    `There are currently ${active.length} agents active in the system:`,
    ...(listed.length > 0 ? listed : ['(no other active agents)']),
    ...(eligible.length > listed.length ? [`...and ${eligible.length - listed.length} more agents`] : []),
    '',
    ...(isAboveDepartments
      ? []
      : [
          `Your department (${department?.name ?? 'unassigned'}):`,
          `Manager: ${manager}`,
          `Teammates: ${others.map(nameOf).join(', ') || 'none'}`,
          '',
        ]),
    COORDINATION,
  ].join('\n')
}

/**
 * Keeps each colleague on one line. A role of 40 characters stays whole; one of 41 is cut to 37
 * plus three dots, which makes 40 again. A blank role becomes "agent".
 */
function cutRole(role: string): string {
  const text = oneLine(role).trim() || 'agent'
  return text.length > MAX_ROLE_LENGTH ? `${text.slice(0, MAX_ROLE_LENGTH - 3)}...` : text
}

/**
 * Stands below the function that uses it, which works because it is read only when that function
 * is called, after the module has loaded.
 */
const COORDINATION = `Coordination tools:
- delegate_to_agent: send a task to another agent
- report_to_manager: send results up to your department manager
- broadcast_to_department: message every agent in your department

Channels: You may be a member of shared channels. A background classifier evaluates every channel message and wakes you only when your input is useful — most channel traffic will be invisible to you. When awakened, prefer a reaction via react_to_channel_message for simple acknowledgment; post only when you add real value. Use list_my_channels, list_channel_members, and get_channel_messages to introspect channel state on demand — never guess.`
