/*
 * Draws the first page of the dashboard: a headline, the queue of things waiting for the user, a
 * strip of running agents and a line of totals. Agents, messages, channels, deliveries and read
 * times come from several stores, and buildQueue turns them into four groups of rows. Acting on a
 * row either starts the agent again or marks the item as dealt with, leaves a note in the
 * navigation store about what to show, and then changes the page. One clock serves the headline
 * and all rows, so their times move together while the page itself is not drawn anew.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { settle } from '../../../window-bridge/result.ts'
import { isRunning } from '../../agents/agent-health.ts'
import { channelsOfOrg } from '../../channels/channel-store.ts'
import { markDeliveryReadPersistently } from '../../deliveries/read-state.ts'
import { Button, ListRow, OneLine, ScrollArea } from '../../kit/index.ts'
import { TarvioLogoMark } from '../../logos/index.ts'
import type { SettingsPane } from '../../state/navigation-store.ts'
import { useChannelStore, useChatStore, useDepartmentStore, useNavigationStore } from '../../stores.ts'
import { createTimeFormat } from '../../time-format.ts'
import { AgentAvatar, useTarvioAgents } from '../index.ts'
import { type Clock, createClock, useTimeText } from './clock.ts'
import { buildQueue, type QueueItem } from './queue.ts'
import { summarizeRunningStatus } from './texts.ts'
import { timeAgoCompact } from './time-ago.ts'
import { useRecentDeliveries } from './use-recent-deliveries.ts'
import './overview.css'

const MAX_IN_FLIGHT = 8
const formatToday = createTimeFormat({ weekday: 'long', month: 'long', day: 'numeric' })

/**
 * The order here is the order on screen. Each kind is also the key of its list in the queue.
 */
const GROUPS: { kind: QueueItem['kind']; label: string; action: string }[] = [
  { kind: 'failure', label: 'Errors', action: 'Retry' },
  { kind: 'question', label: 'Messages', action: 'Reply' },
  { kind: 'channel', label: 'Channels', action: 'Open' },
  { kind: 'delivery', label: 'Deliveries', action: 'Review' },
]

/** The dashboard's first page: what needs the user now. */
export function Overview() {
  const { agents, agentInbox, deliveries: delivered, dismissInboxItem } = useTarvioAgents()
  const activeOrgId = useDepartmentStore((state) => state.activeOrgId)
  const known = useChannelStore((state) => state.channels)
  // Keeps the same array between renders, as the queue below is rebuilt whenever it changes.
  const channels = useMemo(() => channelsOfOrg(known, activeOrgId), [known, activeOrgId])
  // The selector makes a new object at each call. Without the comparison field by field, each read
  // would count as a change.
  const times = useChatStore(
    useShallow(({ dmReadAt, channelLastMessageAt, channelReadAt }) => ({
      dmReadAt,
      channelLastMessageAt,
      channelReadAt,
    })),
  )
  const { deliveries, isLoading, drop } = useRecentDeliveries(delivered)
  // The time is read only when one of the inputs changes; the ages in the rows follow the clock
  // instead.
  const queue = useMemo(
    () => buildQueue({ agents, agentInbox, channels, deliveries, ...times }, Date.now()),
    [agents, agentInbox, channels, deliveries, times],
  )
  const { retrying, retry } = useRetries(agents)
  // Given as a function, so that React calls it once and the page keeps a single clock.
  const [clock] = useState(createClock)

  const act = (item: QueueItem) => {
    // Read at the click, so the page does not subscribe to the navigation store.
    const { setActivePage, setPendingAgentChatId, setPendingAgentChatFocus } = useNavigationStore.getState()
    const { setDeliveryAgentFilter, setPendingDeliveryFocusId } = useNavigationStore.getState()
    switch (item.kind) {
      case 'failure':
        return retry(item.agentId)
      case 'question':
        // A message may bear a time ahead of this computer's clock. With the clock at 100 and the
        // message at 105 the mark is 105, so it is never older than the message it is meant to
        // cover.
        useChatStore.getState().markDmRead(item.agentId, Math.max(Date.now(), item.messageTime))
        dismissInboxItem(item.agentId, item.messageTime)
        // The focus and the agent are set before the page changes, so that the chat finds them
        // when it opens.
        setPendingAgentChatFocus({ agentId: item.agentId, timestamp: item.messageTime, content: item.content })
        setPendingAgentChatId(item.agentId)
        return setActivePage('agent-chat')
      case 'channel':
        useChatStore.getState().selectChannel(item.channelId)
        return setActivePage('agent-chat')
      case 'delivery':
        // Not waited for: the next line takes the row away at once.
        void markDeliveryReadPersistently(item.deliveryId)
        drop([item.deliveryId])
        // A filter left on another agent could hide the delivery that is to be shown.
        setDeliveryAgentFilter(null)
        setPendingDeliveryFocusId(item.deliveryId)
        return setActivePage('deliveries')
    }
  }

  // Channels and deliveries are listed but do not count as urgent.
  const urgentCount = queue.failure.length + queue.question.length
  // Groups without rows are left out, so an empty list means an empty queue. While deliveries are
  // still loading, the page does not yet say that all is clear.
  const shown = GROUPS.filter(({ kind }) => queue[kind].length > 0)
  return (
    <ScrollArea className="overview">
      <div>
        <DayHeadline urgentCount={urgentCount} clock={clock} />
        {shown.length === 0 && !isLoading && <p className="overview-clear">All clear. Nothing needs you.</p>}
        {shown.map(({ kind, label, action }) => (
          <Group key={kind} label={label}>
            {queue[kind].map((item) => (
              <QueueRow
                key={item.key}
                item={item}
                action={action}
                busy={item.kind === 'failure' && retrying.has(item.agentId)}
                clock={clock}
                onAct={() => act(item)}
              />
            ))}
          </Group>
        ))}
        <InFlightStrip agents={agents} />
        <footer>
          {agents.length} agents · {channels.length} channels ·{' '}
          {queue.failure.length > 0 ? 'degraded' : 'all systems normal'}
        </footer>
      </div>
    </ScrollArea>
  )
}

/** A run costs money, so that each failure is tried again once, until more is known of the agent. */
function useRetries(agents: AgentStatusRow[]) {
  // Replaced with a new set at each change and never altered in place, since React compares by
  // identity.
  const [retrying, setRetrying] = useState<ReadonlySet<string>>(new Set())
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each new list.
  useEffect(() => setRetrying(new Set()), [agents])
  const retry = async (agentId: string) => {
    if (retrying.has(agentId)) return
    setRetrying(new Set([...retrying, agentId]))
    await settle(tarvio.executeAgent(agentId, 'Retry the failed task'))
    // Starts from the set as it is now, because it may have changed during the call. If ann and
    // bob were asked and ann is done, bob stays; if a new list of agents has emptied it, it stays
    // empty.
    setRetrying((asked) => new Set([...asked].filter((id) => id !== agentId)))
  }
  return { retrying, retry: (agentId: string) => void retry(agentId) }
}

function DayHeadline({ urgentCount, clock }: { urgentCount: number; clock: Clock }) {
  // Read at each tick but drawn again only when the text differs, so the date changes at midnight
  // on a page left open.
  const today = useTimeText(clock, formatToday)
  // The wording for zero is never shown; the paragraph below handles that case itself.
  const count = urgentCount === 1 ? 'One thing needs' : `${urgentCount} things need`
  return (
    <header>
      <TarvioLogoMark size={36} color="var(--tarvio-accent)" />
      <h2>{today}</h2>
      <p>{urgentCount === 0 ? 'All clear today.' : `${count} your attention.`}</p>
    </header>
  )
}

function Group({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section className="overview-group">
      <h3>{label}</h3>
      {children}
    </section>
  )
}

type QueueRowProps = { item: QueueItem; action: string; busy: boolean; clock: Clock; onAct: () => void }

/**
 * Opening the row does the same as its button, so opening a failed one starts a run. While busy
 * only the button is disabled; a second run from the row is held off by the check in retry.
 */
function QueueRow({ item, action, busy, clock, onAct }: QueueRowProps) {
  const { name, summary, timestamp } = item
  // The row is drawn again only when its age reads differently: one that shows hours stays
  // untouched for most ticks.
  const age = useTimeText(clock, (now) => timeAgoCompact(timestamp, now))
  return (
    <ListRow
      picture={
        item.kind === 'channel' ? (
          <span className="overview-channel">#</span>
        ) : (
          <AgentAvatar agentId={item.agentId} agentName={name} size={22} />
        )
      }
      title={
        <span
          className="overview-title"
          title={item.kind === 'failure' ? `${item.rests ? 'Paused until you retry. ' : ''}${item.reason}` : undefined}
        >
          <b>
            <OneLine>{item.kind === 'channel' ? `#${name}` : name}</OneLine>
          </b>
          <span> — {item.kind === 'failure' && item.rests && 'Paused · '}</span>
          <OneLine>{summary}</OneLine>
        </span>
      }
      trailing={age}
      actions={
        <span className="overview-actions">
          {item.kind === 'failure' && item.remedy && <SettingsButton pane={item.remedy} />}
          <Button kind="accent" size="small" disabled={busy} onClick={onAct}>
            {action} →
          </Button>
        </span>
      }
      onOpen={onAct}
    />
  )
}

/**
 * Typed by all panes, so that a new one without a label does not compile.
 */
const PANE_LABELS: Record<SettingsPane, string> = { providers: 'AI Providers', connections: 'Connections' }

function SettingsButton({ pane }: { pane: SettingsPane }) {
  const open = () => {
    const { setPendingSettingsPane, setActivePage } = useNavigationStore.getState()
    // Set first, so that the settings page finds it when it opens.
    setPendingSettingsPane(pane)
    setActivePage('settings')
  }
  return (
    <Button kind="accent" size="small" onClick={open}>
      {PANE_LABELS[pane]} →
    </Button>
  )
}

function InFlightStrip({ agents }: { agents: AgentStatusRow[] }) {
  // The first eight in the order of the agents list; the strip does not say how many more are
  // running.
  const running = agents.filter(isRunning).slice(0, MAX_IN_FLIGHT)
  // Without this the heading would stand above an empty strip.
  if (running.length === 0) return null
  return (
    <Group label="In flight">
      <div className="overview-in-flight">
        {running.map((agent) => (
          <div key={agent.id}>
            <AgentAvatar agentId={agent.id} agentName={agent.name} size={18} />
            <span>
              <OneLine>{agent.name}</OneLine>
              <OneLine>{summarizeRunningStatus(agent)}</OneLine>
            </span>
          </div>
        ))}
      </div>
    </Group>
  )
}
