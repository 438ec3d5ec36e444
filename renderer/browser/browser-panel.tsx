/*
 * Draws the browser of one agent: its tabs, the navigation bar, the live page and a side panel.
 * State comes in through `useAgentBrowser`, and user actions go out through its `command`, which
 * calls the given function with the agent's id. Whether a tab is active and whether the state is
 * known decide which controls work. While the panel is open, the chat composer is directed at the
 * same agent.
 */
import { type FormEvent, type Ref, useEffect, useRef, useState } from 'react'
import type { BrowserTabInfo } from '../../window-bridge/browser.ts'
import { ClosableTabs, EmptyState, IconButton, icons, Note, Surface, whenLeft } from '../kit/index.ts'
import { useChatStore, useSessionStore } from '../stores.ts'
import { LivePage } from './live-page.tsx'
import { toAddress } from './page-input.ts'
import { AgentSidePanel } from './side-panel/agent-side-panel.tsx'
import { TabIcon } from './tab-icon.tsx'
import { useAgentBrowser } from './use-agent-browser.ts'
import './browser-panel.css'

/** A second press that comes sooner was a double click: on the tab before, or on "+". */
const MIN_PAUSE_MS = 160

/** The browser of one agent, live. The user can work in it while the agent does. */
export function BrowserPanel() {
  const agentId = useSessionStore((state) => state.browserPanelAgentId)
  const agentName = useSessionStore((state) => state.browserPanelAgentName)
  // Both have to be set; with either one missing no panel is drawn and no hook of `AgentBrowser`
  // runs.
  if (!agentId || !agentName) return null
  return <AgentBrowser agentId={agentId} agentName={agentName} />
}

/**
 * Mounted without a key, so when the panel passes to another agent the same instance stays, and
 * its refs keep their values.
 */
function AgentBrowser({ agentId, agentName }: { agentId: string; agentName: string }) {
  const { state, isKnown, failure, command } = useAgentBrowser(agentId, agentName)
  useComposerFor(agentId, agentName)
  const lastClose = useRef(0)
  const openingFor = useRef<string | null>(null)
  const address = useRef<HTMLInputElement>(null)
  const { closeBrowserPanel } = useSessionStore.getState()
  const tabs = state?.tabs ?? []
  // Undefined while there is no state or no tab has the active id. The tab strip is then left out,
  // and "Back" and "Forward" are disabled.
  const active = tabs.find(({ id }) => id === state?.activeTabId)

  const select = (tabId: string) => {
    // A press on the tab that is active already sends nothing.
    if (tabId !== active?.id) void command((id) => tarvio.embeddedBrowserSwitchTab(id, tabId))
  }
  const close = (tabId: string) => {
    const now = performance.now()
    // After a close at 1000 ms, a press at 1100 is ignored and one at 1160 counts. An ignored
    // press does not move `lastClose`, so steady pressing still closes a tab now and then.
    if (now - lastClose.current < MIN_PAUSE_MS) return
    lastClose.current = now
    void command((id) => tarvio.embeddedBrowserCloseTab(id, tabId))
  }
  const openTab = async () => {
    // The lock holds the agent's id and not just true, so that a tab still being opened for one
    // agent does not block "+" for the next one.
    if (openingFor.current === agentId) return
    openingFor.current = agentId
    await command((id) => tarvio.embeddedBrowserNewTab(id))
    // The lock outlasts the command by the pause, as the command may be done before the second
    // press of a double click. The id is compared again because the panel may have passed to
    // another agent by then, whose lock must stay.
    setTimeout(() => {
      if (openingFor.current === agentId) openingFor.current = null
    }, MIN_PAUSE_MS)
  }
  return (
    <div className="browser-panel">
      <Surface look="panel" className="browser-tabs">
        {active && (
          <ClosableTabs
            label={`Tabs of ${state?.agentName}`}
            tabs={tabs.map(toClosableTab)}
            activeId={active.id}
            onSelect={select}
            onClose={close}
            closesLast
            narrows
            onReorder={(tabIds) => void command((id) => tarvio.embeddedBrowserReorderTabs(id, tabIds))}
          />
        )}
        <IconButton place="row" icon={icons.add} label="New tab" disabled={!isKnown} onClick={() => void openTab()} />
      </Surface>
      <div className="browser-sides">
        <Surface look="panel" level="panel" className="browser-view">
          <header>
            <IconButton
              place="header"
              icon={icons.retry}
              label="Reload"
              disabled={!isKnown}
              onClick={() => void command(tarvio.embeddedBrowserDoReload)}
            />
            <IconButton
              place="header"
              icon={icons.back}
              label="Back"
              disabled={!isKnown || !active?.canGoBack}
              onClick={() => void command(tarvio.embeddedBrowserGoBack)}
            />
            <IconButton
              place="header"
              icon={icons.closed}
              label="Forward"
              disabled={!isKnown || !active?.canGoForward}
              onClick={() => void command(tarvio.embeddedBrowserGoForward)}
            />
            <AddressField
              ref={address}
              url={active?.url ?? ''}
              isReady={isKnown}
              onGo={(url) => void command((id) => tarvio.embeddedBrowserNavigateUrl(id, url))}
            />
            <IconButton place="header" icon={icons.close} label="Close the browser panel" onClick={closeBrowserPanel} />
          </header>
          {failure ? (
            <EmptyState failed icon={icons.browserWindow} title="The browser did not open" hint={failure} />
          ) : (
            <LivePage
              agentId={agentId}
              label={`Page in the browser of ${agentName}: ${(isKnown && active?.title) || 'New Tab'}`}
              onLeave={() => address.current?.focus()}
            />
          )}
          {isKnown && state?.notice && (
            <div className="browser-notice">
              <Note tone="caution">{state.notice}</Note>
            </div>
          )}
        </Surface>
        <Surface look="panel" className="browser-side-surface">
          <AgentSidePanel agentId={agentId} agentName={agentName} />
        </Surface>
      </div>
    </div>
  )
}

/** What the user writes meanwhile is meant for this agent. */
function useComposerFor(agentId: string, agentName: string) {
  // When the agent changes, the cleanup for the old one runs before the new one is selected, so
  // the new target is not cleared.
  useEffect(() => {
    useChatStore.getState().selectAgent(agentId, agentName)
    return () => {
      // Read afresh at cleanup: the user may have chosen another target meanwhile, and that one is
      // left alone.
      const { chatTarget, clearChatTarget } = useChatStore.getState()
      if (chatTarget?.agentId === agentId) clearChatTarget()
    }
  }, [agentId, agentName])
}

/**
 * The fallback title is for the tab's text only; the icon gets the title as it came.
 */
function toClosableTab({ id, title, url }: BrowserTabInfo) {
  return { id, title: title || 'New Tab', glyph: <TabIcon url={url} title={title} size={14} /> }
}

type AddressFieldProps = {
  url: string
  isReady: boolean
  onGo: (url: string) => void
  ref: Ref<HTMLInputElement>
}

/** Shows where the page is, unless the user writes in it. */
function AddressField({ url, isReady, onGo, ref }: AddressFieldProps) {
  // Null means that nobody edits and the field follows `url`. Any string is the user's draft, even
  // one without letters, which is why it is read with `??`: with `||` a cleared field would fill
  // up with the address again.
  const [edited, setEdited] = useState<string | null>(null)
  const go = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    const address = toAddress(edited ?? url)
    // Without a usable address, or before the browser's state is known, the draft and the focus
    // stay as they are.
    if (!address || !isReady) return
    onGo(address)
    // Leaving the field drops the draft through `onBlur`, so that it shows the page's own address
    // again.
    event.currentTarget.querySelector('input')?.blur()
  }
  return (
    <form onSubmit={go}>
      <input
        ref={ref}
        className="kit-input"
        aria-label="Address"
        placeholder="Search Google or type a URL"
        spellCheck={false}
        value={edited ?? url}
        onFocus={(event) => {
          if (edited !== null) return // the user comes back from another program
          // The draft starts as the current address, so a page change by the agent no longer
          // alters the text under the user's cursor.
          setEdited(url)
          event.currentTarget.select()
        }}
        onChange={(event) => setEdited(event.target.value)}
        onBlur={whenLeft(() => setEdited(null))}
      />
    </form>
  )
}
