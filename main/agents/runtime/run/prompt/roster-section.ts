/** Whom an agent can reach. Models like to invent colleagues, or to play their part instead of asking them. */
import type { TeamMember, TeamRoster } from '../runtime-hooks.ts'

/**
 * Null and a roster with nobody in it count as the same. A section name alone does not make a
 * contact: `{ sectionName: 'Sales', managerName: null, teammates: [], directReports: [] }` gives
 * false. As a type guard it also spares callers the null check afterwards.
 */
export function hasContacts(roster: TeamRoster | null): roster is TeamRoster {
  return roster !== null && Boolean(roster.managerName || roster.teammates.length || roster.directReports.length)
}

export function buildRosterSection(roster: TeamRoster | null): string {
  // Both ways out start with a blank line, so the result can be put straight behind other prompt
  // text. `NO_CONTACTS` is declared further down, which works because it is read when the function
  // is called, after the module has loaded.
  if (!hasContacts(roster)) return `\n\n${NO_CONTACTS}`
  const { sectionName, managerName, teammates, directReports } = roster
  return `

## Your team — AUTHORITATIVE ROSTER
You work in ${sectionName || 'current org'}. These are the only contacts that you can reach:

Manager:
- ${managerName || 'none'}

Peers:
${list(teammates, describe)}

Direct reports:
${list(directReports, describe)}

Agents that your role text names but that are missing here cannot be reached. Never present them as teammates.

## Messaging teammates — INVOKE THE TOOL, NEVER ROLE-PLAY
Whenever you are asked to message, tell, ping or ask another agent, your next action must be a call of \`message_teammate\` / \`tarvio_message_teammate\`. Words in your reply deliver nothing.
- Wrong: "I've told Sam about the deadline." without a tool call.
- Right: call the tool with Sam's name and the message, then report what Sam has answered.
After the call, sum up the recipient's real reply. When the tool reports an error, repeat it word for word.

Use the tool when:
- the user asks you to pass something on
- you need knowledge or a decision that a teammate has
- a teammate has to do a part of the task
- your work touches what a teammate is working on
- a teammate waits for your result
Do not use it for work that you can do yourself.`
}

/** For an agent that leads others. */
export function buildContactList({ sectionName, managerName, teammates, directReports }: TeamRoster): string {
  const name = (member: TeamMember) => `- ${member.name} (${member.role || 'agent'})`
  // Unlike `buildRosterSection`, this has no special text for an empty roster: each part then says
  // "none". There is no blank line in front either.
  return [
    `Org context: ${sectionName || 'current org'}`,
    `Manager: ${managerName || 'none'}`,
    `Peers:\n${list(teammates, name)}`,
    `Direct reports:\n${list(directReports, name)}`,
  ].join('\n\n')
}

/**
 * The description and the specialty are left out when empty. A member Sam without a role,
 * described as "Writes copy", with the specialty "ads", becomes "- Sam (agent) — Writes copy.
 * Specialty: ads".
 */
function describe({ name, role, description, specialty }: TeamMember): string {
  const about = description ? ` — ${description}.` : ''
  return `- ${name} (${role || 'agent'})${about}${specialty ? ` Specialty: ${specialty}` : ''}`
}

function list(members: TeamMember[], format: (member: TeamMember) => string): string {
  // An empty list joins to an empty string, which is falsy, so a heading is followed by "- none"
  // and not by nothing.
  return members.map(format).join('\n') || '- none'
}

const NO_CONTACTS = `## Your team — AUTHORITATIVE ROSTER
You have no reachable org contacts. Agents that your role text names cannot be reached in this Tarvio deployment.
- When you are asked about your team, answer: "Right now I have no reachable manager, peers, or direct reports in this org."
- When you are asked to message someone, answer: "I have no reachable org contacts to message from my current hierarchy."`
