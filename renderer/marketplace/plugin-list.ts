/** Which items of the marketplace the user sees, and in which order. */
import type { MarketplaceItem } from '../../window-bridge/marketplace.ts'
import type { PluginInstallState } from '../state/session-store-types.ts'

type Filter = { value: string; label: string; accepts: (item: MarketplaceItem) => boolean }

const byTags =
  (...tags: string[]) =>
  (item: MarketplaceItem) =>
    (item.tags ?? []).some((tag) => tags.includes(tag))

const FILTERS: Filter[] = [
  { value: 'All', label: 'All', accepts: () => true },
  {
    value: 'cat:Official',
    label: 'Official',
    accepts: ({ source }) => !source || source === 'official' || source === 'tarvioOfficial',
  },
  {
    value: 'cat:Productivity',
    label: 'Productivity',
    accepts: byTags('Docs', 'Management', 'Spreadsheet', 'Slides', 'Research', 'Product'),
  },
  { value: 'cat:Dev', label: 'Dev', accepts: byTags('Code', 'Automation', 'Security') },
  { value: 'cat:Marketing', label: 'Marketing', accepts: byTags('Sales', 'Support', 'Creative') },
  { value: 'cat:Data', label: 'Data', accepts: byTags('Data', 'Analysis', 'AI/ML', 'Finance') },
  { value: 'cat:MCP Servers', label: 'MCP Servers', accepts: ({ installType }) => installType === 'mcp-server' },
]

export const FIXED_CATEGORIES: readonly { value: string; label: string }[] = FILTERS

/** With the words that a search looks at, in small letters. */
export type SearchableItem = { item: MarketplaceItem; words: string }

export function toSearchable(item: MarketplaceItem): SearchableItem {
  const { name, description, tags, author, repo, marketplace } = item
  // A search has one line, so it finds nothing that spans two of these.
  const words = [name, description, ...(tags ?? []), author, repo, marketplace].join('\n').toLowerCase()
  return { item, words }
}

/** What is installed comes last. */
export function filterPlugins(
  items: readonly SearchableItem[],
  { search, filter, states }: { search: string; filter: string; states: Readonly<Record<string, PluginInstallState>> },
): MarketplaceItem[] {
  const accepts = FILTERS.find(({ value }) => value === filter)?.accepts ?? (() => true)
  const text = search.toLowerCase()
  const shown = items.filter(({ item, words }) => words.includes(text) && accepts(item)).map(({ item }) => item)
  const isInstalled = ({ id }: MarketplaceItem) => states[id] === 'installed'
  return [...shown.filter((item) => !isInstalled(item)), ...shown.filter(isInstalled)]
}

/** The expanded card takes a row of its own. One from the right column goes before its neighbour, or a gap would stay. */
export function arrangeCards(items: readonly MarketplaceItem[], expandedId: string | null): readonly MarketplaceItem[] {
  const at = items.findIndex(({ id }) => id === expandedId)
  return at % 2 === 1 ? items.with(at - 1, items[at]!).with(at, items[at - 1]!) : items
}
