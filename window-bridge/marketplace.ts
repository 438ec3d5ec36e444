/** Skills, plugins, commands and MCP servers that the user can bring in. */
import type { Result } from './result.ts'

export type MarketplaceSource = 'official' | 'tarvioOfficial' | 'voltAgent' | 'nightMarket' | 'ccSkills' | 'github'
export type InstallType = 'skill-file' | 'slash-command' | 'mcp-server'

export type MarketplaceItem = {
  id: string
  name: string
  description: string
  version: string
  author: string
  marketplace: string
  /** On GitHub, as `<owner>/<name>`. */
  repo: string
  /** The item's folder in it; empty for the whole repository. */
  sourcePath: string
  /** Names its folder when it is installed. */
  installName: string
  category: string
  tags: string[]
  /** Installed as a skill of its own, not as a plugin of Claude Code. */
  isSkillMd: boolean
  source: MarketplaceSource
  installType: InstallType
  repoUrl: string
  stars?: number
  bundledSkillMd?: string
  installCommand?: string
}

/** `error` is set when there is nothing at all to show. */
export type MarketplaceFetchResult = { plugins: MarketplaceItem[]; error: string | null }

export type PluginInstallRequest = Pick<MarketplaceItem, 'repo' | 'marketplace'> & {
  pluginName: string
  sourcePath?: string
  isSkillMd?: boolean
  installType?: string
  repoUrl?: string
  installCommand?: string
}

export type MarketplaceRequests = {
  'tarvio:marketplace-fetch': (request?: { forceRefresh?: boolean }) => MarketplaceFetchResult
  /** Names of folders and plugins. */
  'tarvio:marketplace-installed': () => string[]
  'tarvio:marketplace-install': (request: PluginInstallRequest) => Result
  'tarvio:marketplace-uninstall': (request: { pluginName: string }) => Result
}
