/*
 * Shows the agents of the marketplace with a search field and a choice of category, and tells the
 * parent how many are left. The registry's store is opened with the tab and loaded once it is
 * mounted. A press on a card goes to the store's `handleImport`, and the changed status comes back
 * through the same store. Search and category live in the tab itself.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { CardGrid, EmptyState, FilterStrip, icons, ScrollArea, SearchField } from '../kit/index.ts'
import { openAgentRegistry, useSessionStore } from '../stores.ts'
import { AgentCard } from './agent-card.tsx'
import { AGENT_CATEGORIES, type AgentCategory, filterAgents, statusOf } from './agent-registry.ts'
import { CatalogFailure, CatalogLoading } from './catalog-states.tsx'

const CATEGORIES = AGENT_CATEGORIES.map((category) => ({ value: category, label: category }))

type TabProps = { onFilteredCountChange: (count: number) => void }

export function AgentsTab({ onFilteredCountChange }: TabProps) {
  // Passed without being called, so React opens the store on the first draw and keeps it. A new
  // one on each draw would lose the entries and every import's status. What it returns is a hook,
  // hence the name.
  const [useRegistry] = useState(openAgentRegistry)
  const { entries, loading, error, importStatus, importedNames, load, handleImport } = useRegistry()
  // The selector builds a new array each time. `useShallow` compares the ids in it and keeps the
  // old array while they are equal, which also spares the cards.
  const connected = useSessionStore(
    useShallow(({ connectors }) => connectors.filter((connector) => connector.connected).map(({ id }) => id)),
  )
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState<AgentCategory>('All')
  // `void` is needed because React would take a returned promise for the cleanup function.
  useEffect(() => void load(), [load])

  const shown = useMemo(
    () => filterAgents(entries, { search, category }, { importStatus, importedNames }),
    [entries, search, category, importStatus, importedNames],
  )
  // Reports 0 at first, while nothing has been loaded. The parent should pass a lasting function,
  // or this runs after each draw.
  useEffect(() => onFilteredCountChange(shown.length), [shown.length, onFilteredCountChange])

  // The order of the cases counts: an error hides entries that came with it, and "no match" is
  // said only once loading has ended without one. A retry asks for a forced refresh.
  return (
    <>
      <div className="marketplace-filters">
        <SearchField value={search} onChange={setSearch} placeholder="Search agents..." />
        <FilterStrip look="pills" label="Category" options={CATEGORIES} value={category} onChange={setCategory} />
      </div>
      <ScrollArea className="marketplace-list">
        {loading ? (
          <CatalogLoading text="Loading agents…" />
        ) : error ? (
          <CatalogFailure error={error} onRetry={() => void load(true)} />
        ) : shown.length === 0 ? (
          <EmptyState icon={icons.search} title="No agents match your search" />
        ) : (
          <CardGrid>
            {shown.map((entry) => (
              <AgentCard
                key={entry.id}
                entry={entry}
                status={statusOf(entry, { importStatus, importedNames })}
                connected={connected}
                onImport={handleImport}
              />
            ))}
          </CardGrid>
        )}
      </ScrollArea>
    </>
  )
}
