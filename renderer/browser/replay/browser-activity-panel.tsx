import { useEffect, useState } from 'react'
import type { BrowserRecordingEntry, BrowserRecordingRun } from '../../../window-bridge/browser.ts'
import { settle } from '../../../window-bridge/result.ts'
import { EmptyState, icons, ScrollArea } from '../../kit/index.ts'
import { useChatStore, useSessionStore } from '../../stores.ts'
import { ReplayPictures } from './replay-pictures.ts'
import { formatRelative, runsChanged } from './replay-texts.ts'
import { RunPlayer, StepStrip } from './run-player.tsx'
import './replay.css'

const POLL_MS = 5_000

type OpenRun = { entries: BrowserRecordingEntry[]; step: number }

/** What the agent of the open chat did in its browser, to look through again. */
export function BrowserActivityPanel() {
  const agentId = useChatStore((state) => state.chatTarget?.agentId)
  if (!agentId) return <EmptyState icon={icons.browserWindow} title="Select an agent to view browser activity" />
  return <ReplayTimeline key={agentId} agentId={agentId} />
}

function ReplayTimeline({ agentId }: { agentId: string }) {
  const runs = useRuns(agentId)
  const [pictures] = useState(() => new ReplayPictures((file) => tarvio.browserRecordingGetScreenshot(agentId, file)))
  const [open, setOpen] = useState<OpenRun | null>(null)
  const openRun = async (runId: string, step: number) => {
    const run = await settle(tarvio.browserRecordingGetRun(agentId, runId))
    if (run.ok) setOpen({ entries: run.value, step })
  }
  const wantedRunId = useSessionStore((state) => state.browserPanelInitialRunId)
  const isThere = runs?.some(({ runId }) => runId === wantedRunId) ?? false
  // biome-ignore lint/correctness/useExhaustiveDependencies: `openRun` only depends on the agent.
  useEffect(() => {
    if (!wantedRunId || !isThere) return
    useSessionStore.getState().consumeBrowserPanelInitialRunId()
    void openRun(wantedRunId, 0)
  }, [wantedRunId, isThere])

  if (open) {
    const { entries, step } = open
    return <RunPlayer entries={entries} firstStep={step} pictures={pictures} onClose={() => setOpen(null)} />
  }
  if (runs?.length === 0) return <EmptyState icon={icons.browserWindow} title="No browser activity yet" />
  return (
    <ScrollArea className="replay-runs">
      {runs?.map((run) => (
        <RunCard key={run.runId} agentId={agentId} run={run} pictures={pictures} onOpen={openRun} />
      ))}
    </ScrollArea>
  )
}

/** null until they are known. */
function useRuns(agentId: string): BrowserRecordingRun[] | null {
  const [runs, setRuns] = useState<BrowserRecordingRun[] | null>(null)
  useEffect(() => {
    let isWanted = true
    const load = async () => {
      const answer = await settle(tarvio.browserRecordingListRuns(agentId))
      if (!isWanted) return
      setRuns((before) => {
        if (!answer.ok) return before ?? []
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

type RunCardProps = {
  agentId: string
  run: BrowserRecordingRun
  pictures: ReplayPictures
  onOpen: (runId: string, step: number) => void
}

function RunCard({ agentId, run, pictures, onOpen }: RunCardProps) {
  const { runId, startedAt, actionCount } = run
  const [entries, setEntries] = useState<BrowserRecordingEntry[] | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with more actions there are more steps to show.
  useEffect(() => {
    let isWanted = true
    void settle(tarvio.browserRecordingGetRun(agentId, runId)).then((answer) => {
      if (isWanted && answer.ok) setEntries(answer.value)
    })
    return () => {
      isWanted = false
    }
  }, [agentId, runId, actionCount])
  return (
    <section className="replay-run">
      <header>
        <b>{formatRelative(startedAt, Date.now())}</b> {actionCount} {actionCount === 1 ? 'action' : 'actions'}
      </header>
      {entries ? (
        <StepStrip entries={entries} pictures={pictures} onChoose={(step) => onOpen(runId, step)} />
      ) : (
        <p>Loading…</p>
      )}
    </section>
  )
}
