/*
 * Shows the recorded runs of the selected agent as a list of cards, or one opened run in a player.
 * The timeline is keyed by agent, so a change of agent drops the runs, the open player and the
 * fetch queue together. Cards and player share one ReplaySource, which puts their queued reads in
 * a single line and their pictures in a single store. The list is polled, while the steps of a run
 * are read by its card and again when it is opened.
 */
import { useEffect, useRef, useState } from 'react'
import type { BrowserRecordingEntry, BrowserRecordingRun } from '../../../window-bridge/browser.ts'
import { settle } from '../../../window-bridge/result.ts'
import { NearItem, NearItems } from '../../chat/conversation/index.ts'
import { EmptyState, icons, ScrollArea } from '../../kit/index.ts'
import { useChatStore, useSessionStore } from '../../stores.ts'
import { ReplaySource } from './replay-source.ts'
import { formatRelative, runsChanged } from './replay-texts.ts'
import { RunPlayer } from './run-player.tsx'
import { StepStrip } from './step-strip.tsx'
import './replay.css'

const POLL_MS = 5_000
const CLOCK_MS = 30_000
const CARD_HEIGHT = 173
/** In the tallest window. */
const CARDS_IN_VIEW = 4

type OpenRun = { entries: BrowserRecordingEntry[]; step: number }

/** What the agent of the open chat did in its browser, to look through again. */
export function BrowserActivityPanel() {
  const agentId = useChatStore((state) => state.chatTarget?.agentId ?? state.selectedAgentId)
  if (!agentId) return <EmptyState icon={icons.browserWindow} title="Select an agent to view browser activity" />
  return <BrowserReplayTimeline key={agentId} agentId={agentId} />
}

function BrowserReplayTimeline({ agentId }: { agentId: string }) {
  const runs = useRuns(agentId)
  // Made in a state initializer so that one source lasts as long as the timeline. A new one on
  // each render would lose the kept pictures and restart the effect of each card, which depends on
  // it.
  const [source] = useState(() => new ReplaySource(agentId, tarvio))
  const [open, setOpen] = useState<OpenRun | null>(null)
  // Reads directly instead of through the queue, so a click does not wait behind the cards. When
  // the read fails the view stays as it is.
  const openRun = async (runId: string, step: number) => {
    const entries = await source.readRun(runId)
    if (entries) setOpen({ entries, step })
  }
  const wantedRunId = useSessionStore((state) => state.browserPanelInitialRunId)
  const isThere = runs?.some(({ runId }) => runId === wantedRunId) ?? false
  // biome-ignore lint/correctness/useExhaustiveDependencies: `openRun` only depends on the agent.
  useEffect(() => {
    // The wanted run may be missing until a later poll brings it, and the effect runs again once
    // isThere turns true. Depending on that boolean rather than on the runs keeps later polls from
    // running it again.
    if (!wantedRunId || !isThere) return
    useSessionStore.getState().consumeBrowserPanelInitialRunId()
    void openRun(wantedRunId, 0)
  }, [wantedRunId, isThere])

  if (open) {
    const { entries, step } = open
    // The player takes its first step only when it mounts, so a different run needs a different
    // key to start at the right place.
    const runId = entries[0]?.runId // a run that was asked for may open while another one is
    return <RunPlayer key={runId} entries={entries} firstStep={step} source={source} onClose={() => setOpen(null)} />
  }
  if (runs?.length === 0) return <EmptyState icon={icons.browserWindow} title="No browser activity yet" />
  return <RunList runs={runs ?? []} source={source} onOpen={openRun} />
}

/** null until they are known. */
function useRuns(agentId: string): BrowserRecordingRun[] | null {
  const [runs, setRuns] = useState<BrowserRecordingRun[] | null>(null)
  useEffect(() => {
    let isWanted = true
    const load = async () => {
      const answer = await settle(tarvio.browserRecordingListRuns(agentId))
      // Drops an answer that arrives after the agent has changed or the panel has gone.
      if (!isWanted) return
      if (!answer.ok) console.error('[BrowserReplayTimeline] listRuns failed', answer.error)
      setRuns((before) => {
        // A failed poll keeps the runs already known. If the first one fails, the list becomes
        // empty instead of staying null.
        if (!answer.ok) return before ?? []
        // Handing back the same array lets React skip the render when a poll brings nothing new.
        return before && !runsChanged(before, answer.value) ? before : answer.value
      })
    }
    void load()
    const timer = setInterval(load, POLL_MS)
    return () => {
      isWanted = false
      clearInterval(timer)
    }
  }, [agentId])
  return runs
}

type OpenStep = (runId: string, step: number) => void

function RunList({ runs, source, onOpen }: { runs: BrowserRecordingRun[]; source: ReplaySource; onOpen: OpenStep }) {
  const list = useRef<HTMLDivElement>(null)
  const [nearItems] = useState(() => new NearItems())
  // Date.now is passed as a function, so it is called only for the first render. The timer below
  // then moves the clock on, so that the ages on the cards grow even when the runs stay the same.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS)
    return () => clearInterval(timer)
  }, [])
  return (
    <ScrollArea ref={list} className="replay-runs">
      {runs.map((run, place) => (
        <NearItem
          key={`${run.runId} ${run.startedAt}`}
          list={list}
          nearItems={nearItems}
          height={CARD_HEIGHT}
          isInView={place < CARDS_IN_VIEW}
        >
          {() => <RunCard run={run} source={source} now={now} onOpen={onOpen} />}
        </NearItem>
      ))}
    </ScrollArea>
  )
}

type RunCardProps = { run: BrowserRecordingRun; source: ReplaySource; now: number; onOpen: OpenStep }

function RunCard({ run, source, now, onOpen }: RunCardProps) {
  const { runId, startedAt, actionCount } = run
  const [entries, setEntries] = useState<BrowserRecordingEntry[] | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with more actions there are more steps to show.
  useEffect(() => {
    // Aborting takes the wish out of play when the card unmounts or the action count changes: the
    // source skips it if it is still queued and withholds the result if it is already being read.
    // The old steps stay visible until the new ones arrive.
    const wish = new AbortController()
    source.wishRun(runId, wish.signal, setEntries)
    return () => wish.abort()
  }, [source, runId, actionCount])
  return (
    <section className="replay-run">
      <header>
        <b>{formatRelative(startedAt, now)}</b> {actionCount} {actionCount === 1 ? 'action' : 'actions'}
      </header>
      {entries && entries.length > 0 ? (
        <StepStrip entries={entries} source={source} onChoose={(step) => onOpen(runId, step)} />
      ) : (
        <p>{entries ? 'No actions' : 'Loading…'}</p>
      )}
    </section>
  )
}
