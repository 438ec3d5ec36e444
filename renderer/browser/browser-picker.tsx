import { type RefObject, useEffect, useRef, useState } from 'react'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { BrowserTabInfo, EmbeddedBrowserState } from '../../window-bridge/browser.ts'
import { settle } from '../../window-bridge/result.ts'
import { Card, CardGrid, EmptyState, icons, OneLine, ScrollArea, StatusDot } from '../kit/index.ts'
import { AgentAvatar, useTarvioAgents } from '../org/index.ts'
import { useSessionStore } from '../stores.ts'
import { TabIcon } from './tab-icon.tsx'
import './browser-picker.css'

const POLL_MS = 2_000
const PICTURE_WIDTH = 600
const SHOWN_TABS = 3

/** The browsers of all agents, each with what it shows now. */
export function BrowserPicker() {
  const { agents } = useTarvioAgents()
  const { openBrowserPanel } = useSessionStore.getState()
  /** One browser starts after the other: each is a program of its own. */
  const lastStart = useRef<Promise<unknown>>(Promise.resolve())
  if (agents.length === 0) return <EmptyState icon={icons.browserWindow} title="No agents yet." />
  return (
    <ScrollArea className="browser-picker">
      <h1>Agent browsers</h1>
      <CardGrid columns={3}>
        {agents.map((agent) => (
          <AgentCard
            key={agent.id}
            agent={agent}
            lastStart={lastStart}
            onOpen={() => openBrowserPanel(agent.id, agent.name)}
          />
        ))}
      </CardGrid>
    </ScrollArea>
  )
}

type LastStart = RefObject<Promise<unknown>>
type AgentCardProps = { agent: AgentStatusRow; lastStart: LastStart; onOpen: () => void }

function AgentCard({ agent, lastStart, onOpen }: AgentCardProps) {
  const { id, name, status } = agent
  const card = useRef<HTMLDivElement>(null)
  const { picture, tabs } = useGlance(id, name, card, lastStart)
  const state = status === 'running' ? 'running' : status === 'idle' ? 'idle' : 'failed'
  return (
    <Card onOpen={onOpen} label={`Open the browser of ${name}`}>
      <div className="browser-glance" ref={card}>
        <header>
          <AgentAvatar agentId={id} agentName={name} size={22} />
          <OneLine>{name}</OneLine>
          {tabs.slice(0, SHOWN_TABS).map((tab) => (
            <TabIcon key={tab.id} url={tab.url} title={tab.title} size={14} />
          ))}
          {tabs.length > SHOWN_TABS && <small>+{tabs.length - SHOWN_TABS}</small>}
        </header>
        <div className="browser-glance-picture">
          {picture ? <img src={picture} alt="" /> : <icons.browserWindow size={32} />}
          <StatusDot state={state} />
        </div>
      </div>
    </Card>
  )
}

/** Looks at an agent's browser now and then, as long as its card can be seen; the first look opens it. */
function useGlance(agentId: string, agentName: string, card: RefObject<HTMLElement | null>, lastStart: LastStart) {
  const [picture, setPicture] = useState<string | null>(null)
  const [tabs, setTabs] = useState<BrowserTabInfo[]>([])
  useEffect(() => {
    let isSeen = false
    let isOpen = false
    let isLooking = false
    const look = async () => {
      if (!isSeen || isLooking || document.hidden) return
      isLooking = true
      if (!isOpen) {
        const start = lastStart.current.then(async () => {
          if (isSeen) isOpen = (await settle(tarvio.embeddedBrowserCreate(agentId, agentName))).ok
        })
        lastStart.current = start
        await start
      }
      const [frame, state] = await Promise.all([
        settle(tarvio.embeddedBrowserGetFrame(agentId, PICTURE_WIDTH)),
        settle<EmbeddedBrowserState | null>(tarvio.embeddedBrowserGetState(agentId)),
      ])
      isLooking = false
      if (!isSeen) return
      if (frame.ok && frame.value) setPicture(frame.value)
      if (state.ok && state.value) setTabs(state.value.tabs)
    }
    const observer = new IntersectionObserver(([entry]) => {
      isSeen = entry?.isIntersecting ?? false
      void look()
    })
    observer.observe(card.current!)
    const timer = setInterval(look, POLL_MS)
    return () => {
      isSeen = false
      observer.disconnect()
      clearInterval(timer)
    }
  }, [agentId, agentName, card, lastStart])
  return { picture, tabs }
}
