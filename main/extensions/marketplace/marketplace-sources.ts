/** Where the items of the marketplace come from. */
import type { MarketplaceSource } from '../../../window-bridge/marketplace.ts'

/** When two sources have the same item, that of the lower number is shown, and it stands higher in the list. */
export const MARKETPLACE_SOURCE_PRIORITY: Record<MarketplaceSource, number> = {
  official: 0,
  tarvioOfficial: 1,
  voltAgent: 2,
  nightMarket: 3,
  ccSkills: 4,
  github: 5,
}

export const OFFICIAL_MARKETPLACE_SOURCES = [
  { repo: 'anthropics/skills', category: 'Agent Skills' },
  { repo: 'anthropics/knowledge-work-plugins', category: 'Knowledge Work' },
  { repo: 'anthropics/financial-services-plugins', category: 'Financial Services' },
]

export const CURATED_LIST = {
  repo: 'VoltAgent/awesome-agent-skills',
  source: 'voltAgent',
  publisher: 'VoltAgent',
} as const
export const SECOND_MARKETPLACE = 'athola/claude-night-market'
export const SKILL_FOLDERS = 'daymade/claude-code-skills'
export const SEARCHED_TOPICS = ['tarvio-skill', 'mcp-server', 'claude-code-skill']
