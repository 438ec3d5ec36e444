/*
 * Lets the user pick tabs and windows to share, in a popover above its anchor. Both sections poll
 * the main process through useFresh, have shared-lists.ts merge and order the answer, and toggle
 * the picked item in the session store, which owns the selection. The tab section depends on the
 * connection to the browser: without it, a reconnect button and the tabs already shared take the
 * place of the list. The same flag decides whether the browser's windows are listed among the
 * others.
 */
import { type RefObject, useEffect, useState } from 'react'
import { hostnameOf } from '../../window-bridge/hostname-of.ts'
import type { BrowserTab, OpenWindow } from '../../window-bridge/prompt-context.ts'
import { settle } from '../../window-bridge/result.ts'
import { TabIcon } from '../browser/tab-icon.tsx'
import { Badge, Button, ListRow, Loading, LogoOrLetter, Note, Popover, Spinner } from '../kit/index.ts'
import { keepUnchangedParts } from '../state/keep-unchanged.ts'
import { getModelContextWindow } from '../state/model-labels.ts'
import { useSessionStore } from '../stores.ts'
import { isTooMuch, listTabRows, listWindowRows } from './shared-lists.ts'
import './tab-connector-panel.css'

/**
 * Counted from one start to the next: a slow answer does not delay the next question.
 */
const REFRESH_MS = 3_000

/** Where the user chooses what the next prompts show the model: tabs of the browser, and windows of other programs. */
export function TabConnectorPanel({ anchorRef }: { anchorRef: RefObject<HTMLElement | null> }) {
  const isOpen = useSessionStore((state) => state.tabConnectorOpen)
  const { closeTabConnector } = useSessionStore.getState()
  // True once the user has dismissed the warning. It is kept here because SizeWarning itself is
  // unmounted by that.
  const [isWarned, setWarned] = useState(false)
  return (
    <Popover
      open={isOpen}
      onClose={closeTabConnector}
      trigger={anchorRef}
      place={{ side: 'above', align: 'center', gap: 10 }}
      width={280}
      maxHeight={440}
      label="Share tabs and windows"
      footer={<Button onClick={closeTabConnector}>Done</Button>}
    >
      <div className="sharing">
        {!isWarned && <SizeWarning onDismiss={() => setWarned(true)} />}
        <h3>Tabs</h3>
        <TabSection />
        <h3>Windows</h3>
        <WindowSection />
      </div>
    </Popover>
  )
}

function SizeWarning({ onDismiss }: { onDismiss: () => void }) {
  // The selector returns a plain boolean, so the note is drawn again only when the limit is
  // crossed and not at each change of the selection. The limit depends on the chosen model too, so
  // switching models can bring the note up.
  const isShown = useSessionStore(({ selectedTabContexts, selectedWindowContexts, preferredModel }) =>
    isTooMuch(selectedTabContexts.length, selectedWindowContexts.length, getModelContextWindow(preferredModel)),
  )
  if (!isShown) return null
  return (
    <Note tone="caution" onDismiss={onDismiss}>
      Attached content may use a large portion of context window.
    </Note>
  )
}

/** Asked again and again for as long as the panel is open; null until the first answer has come. */
function useFresh<Item>(read: () => Promise<Item[]>): Item[] | null {
  // null means not yet answered, which the sections show as loading; an empty list means that
  // there is nothing to show.
  const [items, setItems] = useState<Item[] | null>(null)
  useEffect(() => {
    // An answer can still arrive after the clean-up; this keeps it from being stored.
    let isShown = true
    const refresh = async () => {
      const answer = await settle(read())
      // A failed read counts as an empty list, so the loading text goes away even if the first
      // read fails.
      if (isShown) setItems((known) => keepUnchangedParts(known, answer.ok ? answer.value : []))
    }
    // The interval first fires after three seconds, so the first question is asked by hand.
    void refresh()
    const timer = setInterval(refresh, REFRESH_MS)
    return () => {
      isShown = false
      clearInterval(timer)
    }
  }, [read])
  return items
}

/**
 * An answer without tabs, such as an error from the browser, becomes an empty list. Callers
 * therefore cannot tell 'no tabs' from 'no browser'.
 */
async function readTabs(): Promise<BrowserTab[]> {
  const listed = await tarvio.listChromeTabs()
  return 'tabs' in listed ? listed.tabs : []
}

function TabSection() {
  const isConnected = useSessionStore((state) => state.chromeBridgeConnected)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has been told since may be older than the answer.
  useEffect(() => {
    // Asked on mount and again whenever the flag changes. A failed question leaves the flag as it
    // was.
    void settle(tarvio.getChromeExtensionStatus()).then((status) => {
      if (status.ok) useSessionStore.getState().setChromeBridgeConnected(status.value.connected)
    })
  }, [isConnected])
  // Switching to NoBrowser unmounts OpenTabs, and with it ends the polling for tabs.
  return isConnected ? <OpenTabs /> : <NoBrowser />
}

function OpenTabs() {
  const tabs = useFresh(readTabs)
  const shared = useSessionStore((state) => state.selectedTabContexts)
  const { toggleTabContext, pruneStaleTabs } = useSessionStore.getState()
  useEffect(() => {
    // An empty list is not used for pruning: it may only mean that the browser gave no answer, and
    // the user's whole selection would be lost.
    if (tabs?.length) pruneStaleTabs(tabs)
  }, [tabs, pruneStaleTabs])
  if (!tabs) return <Loading text="Loading tabs..." />
  if (tabs.length === 0) return <p>No tabs found</p>
  // count belongs to the row and is split off, so that the store is given a plain tab. The address
  // can serve as the key because listTabRows leaves one row for each. Whether a row is selected
  // goes by address too, so any tab with the same address marks it.
  return listTabRows(tabs, shared).map(({ count, ...tab }) => (
    <ListRow
      key={tab.url}
      picture={<TabIcon {...tab} size={16} letterOf="site" />}
      title={tab.title || hostnameOf(tab.url)}
      detail={hostnameOf(tab.url)}
      trailing={count > 1 && <Badge>x{count}</Badge>}
      selected={shared.some(({ url }) => url === tab.url)}
      onOpen={() => toggleTabContext(tab)}
    />
  ))
}

/** What was shared stays in sight, but only a connected browser can show it to a model. */
function NoBrowser() {
  const shared = useSessionStore((state) => state.selectedTabContexts)
  // 'none' covers both not tried yet and succeeded.
  const [attempt, setAttempt] = useState<'none' | 'running' | 'failed'>('none')
  const reconnect = async () => {
    setAttempt('running')
    const answer = await settle(tarvio.reconnectChromeBridge())
    // An answer is not enough: one that says it is not connected counts as failed, as a rejected
    // call does. Success only resets the attempt; the list of tabs comes back when the store's
    // flag changes.
    setAttempt(answer.ok && answer.value.connected ? 'none' : 'failed')
  }
  return (
    <>
      <div className="sharing-reconnect" role="status">
        {attempt === 'running' ? (
          <>
            <Spinner /> Waiting for Chrome extension...
          </>
        ) : (
          <>
            {attempt === 'failed'
              ? 'Could not connect. Make sure Chrome is open with the Tarvio extension installed.'
              : 'Chrome extension not connected'}
            <Button size="small" onClick={() => void reconnect()}>
              {attempt === 'failed' ? 'Try again' : 'Reconnect'}
            </Button>
          </>
        )}
      </div>
      {shared.length > 0 && (
        <div className="sharing-resting">
          {shared.map((tab) => (
            <ListRow
              key={tab.url}
              picture={<TabIcon {...tab} size={16} letterOf="site" />}
              title={tab.title || tab.url}
            />
          ))}
        </div>
      )}
    </>
  )
}

/**
 * A constant at module level, as useFresh needs, that looks up tarvio only when it is called.
 */
const readWindows = () => tarvio.listWindows()

function WindowSection() {
  const windows = useFresh<OpenWindow>(readWindows)
  const isConnected = useSessionStore((state) => state.chromeBridgeConnected)
  const shared = useSessionStore((state) => state.selectedWindowContexts)
  const { toggleWindowContext } = useSessionStore.getState()
  if (!windows) return <Loading text="Loading windows..." />
  if (windows.length === 0) return <p>No windows found</p>
  // The whole window is handed to the store on a click, while the selection is compared by id,
  // since each poll can bring new objects. A title equal to the program's name is not repeated as
  // detail.
  return listWindowRows(windows, shared, isConnected).map((window) => {
    const { id, ownerName, ownerPID, title, iconBase64 } = window
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: the row inside is the button; this only adds the double click.
      <div key={id} onDoubleClick={() => void settle(tarvio.focusWindow(ownerPID))}>
        <ListRow
          picture={
            <LogoOrLetter
              pictures={[iconBase64 && `data:image/png;base64,${iconBase64}`]}
              name={ownerName || '?'}
              size={24}
            />
          }
          title={ownerName}
          detail={title && title !== ownerName ? title : undefined}
          selected={shared.some((other) => other.id === id)}
          onOpen={() => toggleWindowContext(window)}
        />
      </div>
    )
  })
}
