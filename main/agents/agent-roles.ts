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

/** The first row of which a part stands in the text wins, also within a word: a director is a `cto`. */
const PARTS_OF_TITLES: [role: string, parts: string[]][] = [
  ['ceo', ['ceo', 'chief exec']],
  ['cto', ['cto', 'chief tech']],
  ['cmo', ['cmo', 'chief market']],
  ['cfo', ['cfo', 'chief financ']],
  ['engineer', ['engineer', 'developer', 'coder']],
  ['designer', ['design']],
  ['pm', ['product', ' pm']],
  ['qa', ['qa', 'quality', 'test']],
  ['devops', ['devops', 'infra', 'deploy']],
  ['researcher', ['research']],
  ['support', ['support', 'customer']],
  ['sales', ['sales', 'revenue']],
  ['operations', ['ops', 'operation']],
]

export function inferAgentRole(text: string): string {
  const title = text.toLowerCase()
  return PARTS_OF_TITLES.find(([, parts]) => parts.some((part) => title.includes(part)))?.[0] ?? 'general'
}
