/** The ready-made agents. They are a lot of text, so this module is loaded when somebody asks for them. */
import type { AgentCatalogEntry } from '../../../window-bridge/agent-catalog.ts'
import { readCommunityAgents } from './community-agents.ts'
import { EXTRA_REQUIRED_CONNECTORS } from './extra-connectors.ts'
import { RECOMMENDED_MCPS_BY_TEMPLATE } from './recommended-servers.ts'
import { CONNECTOR_AGENTS } from './templates/connector-agents.ts'
import { DATA_AGENTS } from './templates/data-agents.ts'
import { ENGINEERING_AGENTS } from './templates/engineering-agents.ts'
import { FINANCE_AND_LEGAL_AGENTS } from './templates/finance-and-legal-agents.ts'
import { INSANE_PACK } from './templates/insane-pack.ts'
import { MARKETING_AGENTS } from './templates/marketing-agents.ts'
import { OPERATIONS_AGENTS } from './templates/operations-agents.ts'
import { PEOPLE_AGENTS } from './templates/people-agents.ts'
import { PRODUCTIVITY_AGENTS } from './templates/productivity-agents.ts'
import { RESEARCH_AGENTS } from './templates/research-agents.ts'
import { SALES_AGENTS } from './templates/sales-agents.ts'
import { SUPPORT_AGENTS } from './templates/support-agents.ts'
import { templateEntries } from './templates/template.ts'

/** In the order in which they are listed. */
const OFFICIAL_GROUPS = [
  OPERATIONS_AGENTS,
  ENGINEERING_AGENTS,
  MARKETING_AGENTS,
  PRODUCTIVITY_AGENTS,
  SALES_AGENTS,
  SUPPORT_AGENTS,
  FINANCE_AND_LEGAL_AGENTS,
  PEOPLE_AGENTS,
  RESEARCH_AGENTS,
  DATA_AGENTS,
  CONNECTOR_AGENTS,
]

const AGENT_CATALOG: readonly AgentCatalogEntry[] = [
  ...templateEntries(INSANE_PACK, { namespace: 'tarvio-insane', author: 'Tarvio Insane Pack' }),
  ...OFFICIAL_GROUPS.flatMap((group) =>
    templateEntries(group, { namespace: 'tarvio-official', author: 'Tarvio Official' }),
  ),
  ...readCommunityAgents(),
].map(completeEntry)

/** Whoever changes an entry changes a copy. */
export function listAgentMarketplace(): AgentCatalogEntry[] {
  return AGENT_CATALOG.map((entry) => ({
    ...entry,
    config: { ...entry.config, playbook: [...(entry.config.playbook ?? [])] },
  }))
}

/** With the services that it needs besides its own, which the import asks for too. */
function completeEntry(entry: AgentCatalogEntry): AgentCatalogEntry {
  const { id, config } = entry
  const requiredConnectors = [...new Set([...entry.requiredConnectors, ...(EXTRA_REQUIRED_CONNECTORS[id] ?? [])])]
  const recommendedMcps = RECOMMENDED_MCPS_BY_TEMPLATE[id] ?? entry.recommendedMcps
  return { ...entry, requiredConnectors, recommendedMcps, config: { ...config, requiredConnectors } }
}
