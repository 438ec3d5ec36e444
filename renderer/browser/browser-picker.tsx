/*
 * Shows a card for each agent with its name, the first few tabs, a picture and a status dot;
 * opening a card opens that agent's browser panel. The list of agents comes from one hook, while
 * each card fetches its own picture and tabs through useGlance, which also gets the card's
 * element. The picker owns one promise ref and hands it to the cards, so they share it across
 * renders.
 */
import { useRef } from 'react'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { BrowserTabInfo } from '../../window-bridge/browser.ts'
import { Card, icons, LivePicture, OneLine, ScrollArea, StatusDot } from '../kit/index.ts'
import { AgentAvatar, useTarvioAgents } from '../org/index.ts'
import { useSessionStore } from '../stores.ts'
import { TabIcon } from './tab-icon.tsx'
import { type BrowserStarts, useGlance } from './use-glance.ts'
import './browser-picker.css'

/**
 * The rest is only counted: with 5 tabs a card shows three pills and "+2".
 */
const SHOWN_TABS = 3

/** The browsers of all agents, each with what it shows now. */
export function BrowserPicker() {
  const { agents } = useTarvioAgents()
  // Read once per render without subscribing, so changes in the session store don't render the
  // picker again.
  const { openBrowserPanel } = useSessionStore.getState()
  // Starts out resolved, so the first work chained to it has nothing to wait for. Being a ref, it
  // can be replaced without a render.
  const starts = useRef<Promise<unknown>>(Promise.resolve())
  return (
    <ScrollArea className="browser-picker">
      <h1>
        <icons.chrome size={22} />
        Agent browsers
      </h1>
      {agents.length === 0 && <p>No agents yet.</p>}
      <div>
        {agents.map((agent) => (
          <BrowserAgentCard
            key={agent.id}
            agent={agent}
            starts={starts}
            onOpen={() => openBrowserPanel(agent.id, agent.name)}
          />
        ))}
      </div>
    </ScrollArea>
  )
}

type BrowserAgentCardProps = { agent: AgentStatusRow; starts: BrowserStarts; onOpen: () => void }

function BrowserAgentCard({ agent, starts, onOpen }: BrowserAgentCardProps) {
  const { id, name, status } = agent
  const card = useRef<HTMLDivElement>(null)
  const { picture, browser } = useGlance(id, name, card, starts)
  // Until there is a browser the card counts as having no tabs, and the header leaves out the
  // whole strip.
  const tabs = browser?.tabs ?? []
  // Any status but these two, such as 'stopped', gets the error dot.
  const state = status === 'running' ? 'complete' : status === 'idle' ? 'idle' : 'error'
  return (
    <Card onOpen={onOpen} label={`Open the browser of ${name}`}>
      <div className="browser-glance" ref={card}>
        <header>
          <AgentAvatar agentId={id} agentName={name} size={22} />
          <OneLine>{name}</OneLine>
          {tabs.length > 0 && (
            <div className="browser-glance-tabs">
              {tabs.slice(0, SHOWN_TABS).map((tab) => (
                <TabPill key={tab.id} tab={tab} isActive={tab.id === browser?.activeTabId} />
              ))}
              {tabs.length > SHOWN_TABS && <small>+{tabs.length - SHOWN_TABS}</small>}
            </div>
          )}
        </header>
        <div className="browser-glance-picture">
          <LivePicture picture={picture} icon={<icons.chrome size={32} />}>
            <StatusDot state={state} onPicture />
          </LivePicture>
        </div>
      </div>
    </Card>
  )
}

function TabPill({ tab: { url, title }, isActive }: { tab: BrowserTabInfo; isActive: boolean }) {
  return (
    <span data-active={isActive}>
      <TabIcon url={url} title={title} size={10} letterOf="none" />
      <OneLine>{title || 'New Tab'}</OneLine>
    </span>
  )
}
