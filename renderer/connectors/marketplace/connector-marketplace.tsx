/*
 * Shows the marketplace page: a search field over featured servers, the user's own servers and the
 * apps. Lists come from a store opened for this page, while connections come from the session
 * store, which is synced again when the window gets the focus. `Apps` joins the two, orders the
 * result and keeps its cards from being redrawn needlessly. Two dialogs lie over the page, one for
 * a featured server and one for a custom one.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { connectorIdOfApp } from '../../../window-bridge/connector-catalog.ts'
import type { PipedreamApp } from '../../../window-bridge/connectors.ts'
import {
  Button,
  CardGrid,
  EmptyState,
  IconButton,
  icons,
  Loading,
  PanelPage,
  ScrollArea,
  SearchField,
  SectionHeading,
  Spinner,
} from '../../kit/index.ts'
import { openAppMarketplace, useConnectorLinks, useSessionStore } from '../../stores.ts'
import { ConnectFailure } from '../connect-failure.tsx'
import { AddCustomConnectorModal } from './add-custom-connector-modal.tsx'
import { arrangeApps, splitPopular } from './app-list.ts'
import { AppCard, CustomMcpCard, FeaturedCard } from './connector-cards.tsx'
import { FeaturedConnectorModal } from './featured-connector-modal.tsx'
import { useStepwise } from './use-stepwise.ts'
import './connector-marketplace.css'

/** A pause in typing, after which the list is searched. */
const PAUSE_MS = 200

/**
 * These handlers stand outside the components so that they stay the same functions at every
 * drawing, which the memoized `AppCard` relies on. They read the store at the moment of the press.
 */
const connect = ({ name_slug }: PipedreamApp) => void useConnectorLinks.getState().connectApp(name_slug)
const disconnect = ({ name_slug }: PipedreamApp) => useConnectorLinks.getState().disconnect(connectorIdOfApp(name_slug))
const sync = () => void useSessionStore.getState().syncPipedreamConnectors()

/** Everything that can be connected: apps, known MCP servers and those of the user. */
export function ConnectorMarketplace({ onClose }: { onClose: () => void }) {
  // The function is passed, not called, so React runs it when the page mounts and the page keeps
  // that one store. Calling it here would open another at every drawing.
  const [useMarketplace] = useState(openAppMarketplace)
  const { apps, loading, loadingMore, featured, load, refreshFeatured } = useMarketplace()
  // `filter` makes a new array each time. `useShallow` hands back the former one while its servers
  // are the same; otherwise each read would look like a change and the effect that refreshes the
  // featured servers would run again too.
  const servers = useSessionStore(
    useShallow(({ connectors }) => connectors.filter(({ id }) => id.startsWith('custom:'))),
  )
  const [typed, setTyped] = useState('')
  const [search, setSearch] = useState('')
  const [featuredId, setFeaturedId] = useState<string | null>(null)
  const [isAdding, setAdding] = useState(false)
  // Only the id is kept in state, so an open dialog gets the fresh item after a refresh. It closes
  // if the item is no longer in the list.
  const setUp = featured.find(({ id }) => id === featuredId)

  // `load` returns the function that ends it, and React calls that as the cleanup when the page
  // closes.
  useEffect(load, [load])
  // Which known servers are connected follows from the user's own.
  // biome-ignore lint/correctness/useExhaustiveDependencies: so it is asked again whenever these change.
  useEffect(() => void refreshFeatured(), [refreshFeatured, servers])
  // Connecting an app opens the browser, so coming back to the window is the moment to ask what is
  // connected now.
  useEffect(() => {
    addEventListener('focus', sync)
    return () => removeEventListener('focus', sync)
  }, [])
  // Each key cancels the timer of the one before, so typing `gmail` quickly leads to one search.
  // The field itself shows `typed` at once; the lists wait for `search`.
  useEffect(() => {
    const timer = setTimeout(() => setSearch(typed.trim()), PAUSE_MS)
    return () => clearTimeout(timer)
  }, [typed])

  return (
    <PanelPage label="Connectors" className="connector-marketplace">
      <header>
        <h2>Connectors</h2>
        <Button size="small" icon={icons.add} onClick={() => setAdding(true)}>
          Add custom connector
        </Button>
        <IconButton place="header" icon={icons.close} label="Close connectors" onClick={onClose} />
      </header>
      <SearchField autoFocus value={typed} onChange={setTyped} placeholder="Search integrations…" />
      <ConnectFailure />
      <ScrollArea>
        {featured.length > 0 && !search && (
          <Section title="Featured" columns={3}>
            {featured.map((item) => (
              <FeaturedCard key={item.id} featured={item} onOpen={() => setFeaturedId(item.id)} />
            ))}
          </Section>
        )}
        {servers.length > 0 && (
          <Section title="Your custom connectors" columns={2}>
            {servers.map((server) => (
              <CustomMcpCard key={server.id} server={server} onDelete={useConnectorLinks.getState().disconnect} />
            ))}
          </Section>
        )}
        {loading ? (
          <Loading text="Loading connectors…" rows={{ count: 9, height: 80, columns: 3 }} />
        ) : (
          <Apps apps={apps} search={search} />
        )}
        {loadingMore && (
          <p className="connector-marketplace-more" role="status">
            <Spinner /> Loading more connectors…
          </p>
        )}
      </ScrollArea>
      {setUp && (
        <FeaturedConnectorModal
          key={setUp.id}
          featured={setUp}
          onClose={() => setFeaturedId(null)}
          onAdded={() => {
            // The effect above asks again only when the custom servers change, so the featured
            // ones are also refreshed directly.
            sync()
            void refreshFeatured()
          }}
        />
      )}
      {isAdding && <AddCustomConnectorModal onClose={() => setAdding(false)} onAdded={sync} />}
    </PanelPage>
  )
}

function Apps({ apps, search }: { apps: readonly PipedreamApp[]; search: string }) {
  // Compared by their ids alone, so a change in some other detail of a connector keeps the same
  // array and the memos below hold.
  const connectedIds = useSessionStore(
    useShallow(({ connectors }) => connectors.filter(({ connected }) => connected).map(({ id }) => id)),
  )
  const opening = useConnectorLinks((state) => state.opening)
  const connected = useMemo(() => {
    const ids = new Set(connectedIds)
    // Holds the app objects themselves, not their slugs. That works because arranging and
    // splitting pass the same objects on; a copy made on the way would look unconnected.
    return new Set(apps.filter(({ name_slug }) => ids.has(connectorIdOfApp(name_slug))))
  }, [apps, connectedIds])
  const shown = useMemo(() => arrangeApps(apps, search, (app) => connected.has(app)), [apps, search, connected])
  // Results of a search stay in one ranked list. Without a search the popular apps get a section
  // of their own and leave the rest.
  const { popular, others } = useMemo(
    () => (search ? { popular: [], others: shown } : splitPopular(shown)),
    [shown, search],
  )
  // Just the rest is drawn in steps; the popular cards are there at once. The number of results
  // below is therefore taken from `shown`, not from `drawn`.
  const drawn = useStepwise(others, search)
  // While someone types, the page is drawn anew with the same `search`, and React can skip these
  // unchanged elements. Each card gets `opening` as a yes or no, so a new opening slug alters the
  // props of just the cards whose answer flips.
  const [popularCards, cards] = useMemo(() => {
    const drawCard = (app: PipedreamApp) => (
      <AppCard
        key={app.name_slug}
        app={app}
        connected={connected.has(app)}
        opening={opening === app.name_slug}
        onConnect={connect}
        onDisconnect={disconnect}
      />
    )
    return [popular.map(drawCard), drawn.map(drawCard)]
  }, [popular, drawn, connected, opening])

  // Must stay below the hooks, which have to run in the same order at every drawing.
  if (!shown.length) return <EmptyState icon={icons.search} title="No integrations match your search" />
  return (
    <>
      {popular.length > 0 && (
        <Section title="Most popular" columns={3}>
          {popularCards}
        </Section>
      )}
      <Section title={search ? `Results (${shown.length})` : 'Browse all tools'} columns={3}>
        {cards}
      </Section>
    </>
  )
}

/**
 * The label gives the section a name for screen readers, which makes it a region they can jump to.
 */
function Section({ title, columns, children }: { title: string; columns: 2 | 3; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <SectionHeading title={title} />
      <CardGrid columns={columns}>{children}</CardGrid>
    </section>
  )
}
