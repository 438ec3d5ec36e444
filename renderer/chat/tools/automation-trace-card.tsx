/*
 * Turns the text result of an automation run into a card with its summary, number of steps and
 * badges. The card needs only the parsed result; the full record is read through the bridge when
 * the user opens the replay. Content that does not parse as a trace renders nothing.
 */
import { useEffect, useState } from 'react'
import type { CuaRunRecord } from '../../../window-bridge/automation-traces.ts'
import { settle } from '../../../window-bridge/result.ts'
import { CuaTraceReplay } from '../../automation/trace-replay.tsx'
import { stripMd } from '../../deliveries/plain-text.ts'
import { Badge, Button, ToolCard } from '../../kit/index.ts'
import { openFile } from './open-file.ts'
import { type AutomationTraceResult, parseAutomationTraceResult } from './tool-results.ts'
import './result-cards.css'

type Surface = 'control_screen' | 'control_browser'

/** A run in which the assistant worked with the desktop or a browser. */
export function AutomationTraceCard({ content, surface }: { content: string; surface: Surface }) {
  const trace = parseAutomationTraceResult(content)
  return trace && <TraceCard trace={trace} surface={surface} />
}

function TraceCard({ trace, surface }: { trace: AutomationTraceResult; surface: Surface }) {
  // The rate is a fraction: 0.876 shows as "88% verified". A rate of 0 still gets a badge and only
  // null hides it, whereas no recoveries means no badge.
  const { traceId, tracePath, summary, stepsTaken = 0, verificationRate, recoveryEvents } = trace
  // The replay is mounted only while this is true, so hiding and showing it reads the record
  // again. Its key is the trace id, so another trace starts from "loading" and not with the old
  // record.
  const [isOpen, setOpen] = useState(false)
  return (
    <ToolCard
      head={
        <>
          <strong>{surface === 'control_browser' ? 'Browser trace' : 'Computer-use trace'}</strong>
          {verificationRate !== null && <Badge>{Math.round(verificationRate * 100)}% verified</Badge>}
          {recoveryEvents > 0 && <Badge tone="caution">{recoveryEvents} recovery</Badge>}
          <Button kind="text" size="small" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {isOpen ? 'Hide replay' : 'Replay trace'}
          </Button>
        </>
      }
    >
      <div className="trace">
        <p>{stripMd(summary ?? '') || 'Saved replayable trace from this desktop-control run.'}</p>
        <span>{stepsTaken} steps</span>
        {tracePath && (
          <Button kind="text" onClick={() => openFile(tracePath)}>
            Open JSON
          </Button>
        )}
        {isOpen && <Replay key={traceId} traceId={traceId} />}
      </div>
    </ToolCard>
  )
}

function Replay({ traceId }: { traceId: string }) {
  const [record, setRecord] = useState<CuaRunRecord | 'loading' | null>('loading')
  useEffect(() => {
    // Each effect run has its own flag. A read that ends after the replay is closed, or after the
    // id has changed, must not overwrite the state.
    let isWanted = true
    void settle(tarvio.getCuaTrace(traceId)).then((read) => {
      // A failed read becomes null, which ends the loading text and shows the hint below.
      if (isWanted) setRecord(read.ok ? read.value : null)
    })
    return () => {
      isWanted = false
    }
  }, [traceId])
  if (record === 'loading') return <p>Loading trace…</p>
  return record ? <CuaTraceReplay compact trace={record} /> : <p>Select a trace to inspect.</p>
}
