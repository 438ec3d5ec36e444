/** The roles that an agent may have. The lower its rank, the more senior it is. */
const ROLES: Record<string, { rank: number; title: string }> = {
  ceo: { rank: 0, title: 'CEO' },
  cto: { rank: 1, title: 'CTO' },
  cmo: { rank: 1, title: 'CMO' },
  cfo: { rank: 1, title: 'CFO' },
  pm: { rank: 2, title: 'Product Manager' },
  operations: { rank: 2, title: 'Operations' },
  sales: { rank: 2, title: 'Sales' },
  engineer: { rank: 3, title: 'Engineer' },
  designer: { rank: 3, title: 'Designer' },
  qa: { rank: 3, title: 'QA Engineer' },
  devops: { rank: 3, title: 'DevOps' },
  researcher: { rank: 3, title: 'Researcher' },
  support: { rank: 3, title: 'Support' },
  general: { rank: 4, title: 'General' },
}
const MAX_LEADING_RANK = 1

/** Undefined for a role that is not known. */
export function findAgentRole(agentRole: string | undefined): { rank: number; title: string } | undefined {
  return agentRole !== undefined && Object.hasOwn(ROLES, agentRole) ? ROLES[agentRole] : undefined
}

/** Such an agent hands work out and judges it, and does none itself. */
export function isCoordinatorModeAgent({ isManager, agentRole }: { isManager?: boolean; agentRole?: string }): boolean {
  const role = findAgentRole(agentRole)
  return isManager === true && role !== undefined && role.rank <= MAX_LEADING_RANK
}

const LOWEST_RANK = 4

export function rankOfAgentRole(agentRole: string | undefined): number {
  return findAgentRole(agentRole)?.rank ?? LOWEST_RANK
}

/**
 * The first row that fits wins. Those who lead are named by whole words: a conflict detector, or who tidies up directories, would
 * hand its work to others, and who looks for CEOs could delete them. Nor does the latest news make a tester, or a shop an operator.
 */
const TITLES: [role: string, title: RegExp][] = [
  ['ceo', /\bceo\b|chief exec/],
  ['cto', /\b(?:cto|director)\b|chief tech/],
  ['cmo', /\bcmo\b|chief market/],
  ['cfo', /\bcfo\b|chief financ/],
  ['engineer', /engineer|developer|coder/],
  ['designer', /design/],
  ['pm', /product| pm/],
  ['qa', /\bqa\b|quality|\btest(?:s|ers?|ing)?\b/],
  ['devops', /devops|infra|deploy/],
  ['researcher', /research/],
  ['support', /support|customer/],
  ['sales', /sales|revenue/],
  ['operations', /\bops\b|operation/],
]

/** "the", "our marketing" or "to": whoever answers the mail of the CEO is none. */
const OF_SOMEBODY_ELSE = /\b(?:the|our|my|your|his|her|their|to|of|for|from|with|by) (?:[\w-]+ ){0,2}$/
const WITH_OTHER_WORK = /^\w+(?:['’]s| assistant| secretary)\b/
/** What follows is the agent itself, as in "the CEO", "your role is CEO" or "as our CEO". */
const OF_THE_AGENT = /(?:^|[.:] )(?:the|our|my) |\b(?:are|re|as|is|be|being|role of) (?:(?:the|our|my) )?/g
/** A prompt says first who the agent is. Further on, it names those with whom it works. */
const MAX_SEARCHED = 300

/** `role` may be a whole prompt. */
export function inferAgentRole(role: string, name = ''): string {
  const texts = [role, name].map((text) => text.slice(0, MAX_SEARCHED).toLowerCase())
  const given = texts.join('. ').replace(OF_THE_AGENT, '. ')
  const isTitle = ([role, title]: (typeof TITLES)[number]) => {
    if (rankOfAgentRole(role) > MAX_LEADING_RANK) return title.test(given)
    return Array.from(given.matchAll(new RegExp(title, 'g'))).some(
      ({ index }) => !OF_SOMEBODY_ELSE.test(given.slice(0, index)) && !WITH_OTHER_WORK.test(given.slice(index)),
    )
  }
  return TITLES.find(isTitle)?.[0] ?? 'general'
}
