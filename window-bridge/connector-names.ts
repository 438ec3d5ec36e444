/** One service may go by several ids: with the prefix of who connects it, with its way of signing in, or from earlier versions. */
import { CONNECTOR_CATALOG } from './connector-catalog.ts'

/** Ids that name the same service. */
const CONNECTOR_ALIASES = CONNECTOR_CATALOG.map(({ id, pipedreamSlug }) => [
  id,
  pipedreamSlug,
  ...(id === 'slack' ? ['slack_v2'] : []),
])

export function connectorAliasSet(id: string): string[] {
  const given = id.trim().toLowerCase()
  if (!given) return []
  const plain = withoutPrefix(given)
  const bare = plain
    .replace(/_oauth$/, '')
    .replace(/_api_key$/, '')
    .replace(/_api$/, '')
  const ids = new Set([given, plain, bare])
  const aliases = CONNECTOR_ALIASES.filter((group) => group.some((alias) => ids.has(alias)))
  return [...new Set([...ids, ...aliases.flat()])]
}

export function connectorsMatch(one: string, other: string): boolean {
  const ids = connectorAliasSet(one)
  return connectorAliasSet(other).some((id) => ids.includes(id))
}

export function connectorDisplayName(id: string): string {
  return withoutPrefix(id).replaceAll('_', ' ')
}

function withoutPrefix(id: string): string {
  return id.replace(/^pd:/, '')
}
