/*
 * Lists the connectors that are offered ready-made, and checks an address that is entered for one
 * of them. A connector is looked up by its id, and its own pattern then decides about the address.
 * A refusal comes back as a result with a text for the user, not as an exception.
 */
import type { FeaturedMcpConnector } from '../../../window-bridge/mcp-servers.ts'
import type { Result } from '../../../window-bridge/result.ts'
import { siteIconAddress } from '../../app/site-icons.ts'

type FeaturedConnector = FeaturedMcpConnector & { mcpUrlPattern: RegExp }

/**
 * The patterns are anchored at both ends, so nothing may stand before or after the address. They
 * have no g flag, with which test() would remember its place between calls.
 */
export const FEATURED_MCP_CONNECTORS: FeaturedConnector[] = [
  {
    id: 'higgsfield',
    name: 'Higgsfield',
    description: 'Generate cinematic images, videos, characters & assets',
    logoUrl: siteIconAddress('https://higgsfield.ai'),
    setupUrl: 'https://higgsfield.ai/mcp',
    directMcpUrl: 'https://mcp.higgsfield.ai/mcp',
    postConnectUrl: 'https://higgsfield.ai/profile',
    mcpUrlPattern: /^https:\/\/mcp\.higgsfield\.ai\/mcp\/?$/i,
    mcpUrlExample: 'https://mcp.higgsfield.ai/mcp',
    mcpUrlHelp:
      "Tarvio connects directly to Higgsfield's hosted MCP. Sign in through Higgsfield when the browser opens.",
    helpDocUrl: 'https://higgsfield.ai/mcp',
  },
  {
    id: 'meta-ads',
    name: 'Meta Ads',
    description: 'Manage Facebook, Instagram & Meta Ads campaigns',
    logoUrl: siteIconAddress('https://www.meta.com'),
    setupUrl: 'https://www.facebook.com/business/help',
    directMcpUrl: null,
    postConnectUrl: null,
    mcpUrlPattern: /^https:\/\/mcp\.(?:facebook|meta)\.com\/ads(?:\/[\w-]+)?\/?$/i,
    mcpUrlExample: 'https://mcp.facebook.com/ads',
    mcpUrlHelp: 'After approving access on Meta, paste the MCP URL Meta gave you below.',
    helpDocUrl: 'https://www.facebook.com/business/help',
  },
]

export function getFeaturedConnector(id: string): FeaturedConnector | undefined {
  return FEATURED_MCP_CONNECTORS.find((connector) => connector.id === id)
}

export function validateFeaturedMcpUrl(connector: FeaturedConnector, url: string): Result {
  const { name, mcpUrlPattern, mcpUrlExample } = connector
  if (!url.trim()) return { ok: false, error: 'URL is required' }
  // Only a trimmed copy is tested: the caller's text still has its spaces.
  if (mcpUrlPattern.test(url.trim())) return { ok: true }
  const error = `That doesn't look like a ${name} MCP URL. Expected something like ${mcpUrlExample}.`
  return { ok: false, error }
}
