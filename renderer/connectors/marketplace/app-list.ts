/** Which apps the marketplace lists, and in which order. */
import type { PipedreamApp } from '../../../window-bridge/connectors.ts'
import { compareNames } from '../../state/compare-names.ts'
import { FALLBACK_APPS, POPULAR_NAMES } from './known-apps.ts'

/** Companies whose models Tarvio offers itself. */
const BUILTIN_PROVIDER_SLUGS = [
  'openai',
  'openai_gpt',
  'chatgpt',
  'anthropic',
  'claude',
  'azure_openai',
  'azure-openai',
]
/** Telegram reaches the user through a bridge of Tarvio's own. */
const HIDDEN_PIPEDREAM_SLUGS = ['telegram', 'telegram_bot_api']
const HIDDEN_SLUGS = new Set([...BUILTIN_PROVIDER_SLUGS, ...HIDDEN_PIPEDREAM_SLUGS])

/** `live` is empty when Pipedream's own list can't be had. */
export function listMarketplaceApps(live: readonly PipedreamApp[]): PipedreamApp[] {
  return (live.length ? live : FALLBACK_APPS).filter(({ name_slug }) => !HIDDEN_SLUGS.has(name_slug))
}

export function withMoreApps(apps: PipedreamApp[], more: readonly PipedreamApp[]): PipedreamApp[] {
  const listed = new Set([...HIDDEN_SLUGS, ...apps.map(({ name_slug }) => name_slug)])
  const added = more.filter(({ name_slug }) => !listed.has(name_slug))
  return added.length ? [...apps, ...added] : apps
}

type IsConnected = (app: PipedreamApp) => boolean

/** Connected apps come first. A search then puts the names before the rest that are it, or begin with it. */
export function arrangeApps(apps: readonly PipedreamApp[], search: string, isConnected: IsConnected): PipedreamApp[] {
  const query = search.trim().toLowerCase()
  const ranked = apps.flatMap((app) => {
    const name = app.name.toLowerCase()
    if (!name.includes(query) && !app.name_slug.toLowerCase().includes(query)) return []
    const fit = !query || name === query ? 0 : name.startsWith(query) ? 1 : 2
    return { app, name: query && name, rank: fit + (isConnected(app) ? 0 : 3) }
  })
  return ranked.sort((one, other) => one.rank - other.rank || compareNames(one.name, other.name)).map(({ app }) => app)
}

export function splitPopular(apps: readonly PipedreamApp[]): { popular: PipedreamApp[]; others: PipedreamApp[] } {
  const byName = new Map(apps.toReversed().map((app) => [app.name.toLowerCase(), app]))
  const popular = POPULAR_NAMES.flatMap((name) => byName.get(name) ?? [])
  const slugs = new Set(popular.map(({ name_slug }) => name_slug))
  return { popular, others: apps.filter(({ name_slug }) => !slugs.has(name_slug)) }
}
