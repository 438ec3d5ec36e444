/** One service may be connected directly or through Pipedream. These are the ones whose tools work either way. */
import { findConnector } from '../../window-bridge/connector-catalog.ts'

export const CONNECTORS_WITH_TOOLS = ['gmail', 'calendar', 'drive', 'classroom'] as const

/** What Pipedream calls the service; undefined for one that only a token of our own reaches. */
export function pipedreamSlugOf(key: string): string | undefined {
  if (key.startsWith('pd:')) return key.slice(3)
  return hasTools(key) ? findConnector(key)!.pipedreamSlug : undefined
}

/** Under which key the health of an app is kept that Pipedream connects. */
export function healthKeyOf(slug: string): string {
  return CONNECTORS_WITH_TOOLS.find((id) => pipedreamSlugOf(id) === slug) ?? `pd:${slug}`
}

function hasTools(id: string) {
  return (CONNECTORS_WITH_TOOLS as readonly string[]).includes(id)
}
