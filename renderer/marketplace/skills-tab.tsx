/*
 * Lets the user search, filter and open the plugins of the marketplace. The catalogue from the
 * store is made searchable, filtered, arranged around the expanded card and turned into cards, and
 * each step is remembered so that a change redoes only what depends on it. The typed text goes two
 * ways: deferred into the filter, and after a pause into the store. The number of plugins that
 * pass the filter is reported to the parent.
 */
import {
  memo,
  type ReactNode,
  startTransition,
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useState,
} from 'react'
import { CardGrid, EmptyState, FilterStrip, icons, ScrollArea, SearchField } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { CatalogFailure, CatalogLoading } from './catalog-states.tsx'
import { PluginCard } from './plugin-card.tsx'
import { arrangeCards, FIXED_CATEGORIES, filterPlugins, toSearchable } from './plugin-list.ts'

/** A pause in typing, after which the search is kept for the next time. */
const PAUSE_MS = 200

/** So many fill the panel. */
const FIRST_CARDS = 12

type TabProps = { onFilteredCountChange: (count: number) => void }

export function SkillsTab({ onFilteredCountChange }: TabProps) {
  const catalog = useSessionStore((state) => state.marketplaceCatalog)
  const states = useSessionStore((state) => state.marketplacePluginStates)
  const filter = useSessionStore((state) => state.marketplaceFilter)
  const loading = useSessionStore((state) => state.marketplaceLoading)
  const error = useSessionStore((state) => state.marketplaceError)
  const { setMarketplaceSearch, setMarketplaceFilter, loadMarketplace } = useSessionStore.getState()
  // The store gives only the first value. From then on the field owns its text, and a later change
  // of the search in the store does not reach it.
  const [search, setSearch] = useState(() => useSessionStore.getState().marketplaceSearch)
  const [expandedId, setExpandedId] = useState<string | null>(null)
  // The updater form needs no `expandedId` from outside, so the function stays the same. A new one
  // at each draw would defeat the memo of every card.
  const toggle = useCallback((id: string) => setExpandedId((expanded) => (expanded === id ? null : id)), [])

  // Each key clears the timer of the one before, so the store hears of the text once, after the
  // last key.
  useEffect(() => {
    const timer = setTimeout(() => setMarketplaceSearch(search), PAUSE_MS)
    return () => clearTimeout(timer)
  }, [search, setMarketplaceSearch])

  // The field takes the next key while a long list is still being drawn.
  const shownSearch = useDeferredValue(search)
  const items = useMemo(() => catalog.map(toSearchable), [catalog])
  // This must use the deferred text. With `search` itself, the long list would be filtered and
  // drawn within the urgent draw of each key.
  const filtered = useMemo(
    () => filterPlugins(items, { search: shownSearch, filter, states }),
    [items, shownSearch, filter, states],
  )
  // Remembering the array keeps it the same while only `search` has changed, so the memo of
  // `LongGrid` can skip that draw.
  const cards = useMemo(
    () =>
      arrangeCards(filtered, expandedId).map((plugin) => (
        <PluginCard key={plugin.id} plugin={plugin} expanded={plugin.id === expandedId} onToggleExpand={toggle} />
      )),
    [filtered, expandedId, toggle],
  )
  // Reported after the draw, as React does not let a component set another's state while drawing.
  // The arrow passes on the callback's result, which React would take for a cleanup, so the
  // callback must return nothing.
  useEffect(() => onFilteredCountChange(filtered.length), [filtered.length, onFilteredCountChange])

  return (
    <>
      <div className="marketplace-filters">
        <SearchField value={search} onChange={setSearch} placeholder="Search skills..." />
        <FilterStrip label="Category" options={FIXED_CATEGORIES} value={filter} onChange={setMarketplaceFilter} />
      </div>
      <ScrollArea className="marketplace-list">
        {loading ? (
          <CatalogLoading text="Loading the marketplace…" />
        ) : error ? (
          <CatalogFailure error={error} onRetry={() => void loadMarketplace(true)} />
        ) : cards.length === 0 ? (
          <EmptyState icon={icons.search} title="No plugins match your search." />
        ) : (
          <LongGrid cards={cards} />
        )}
      </ScrollArea>
    </>
  )
}

/** What is in sight comes at once, and the page stays usable while thousands follow. */
const LongGrid = memo(function LongGrid({ cards }: { cards: ReactNode[] }) {
  const [isWhole, setWhole] = useState(false)
  // The first draw has 12 cards at most. The rest follows as a transition, which React can
  // interrupt for a key or a click. The grid then stays whole until it is unmounted, for example
  // when a search finds nothing.
  useEffect(() => startTransition(() => setWhole(true)), [])
  return <CardGrid>{isWhole ? cards : cards.slice(0, FIRST_CARDS)}</CardGrid>
})
