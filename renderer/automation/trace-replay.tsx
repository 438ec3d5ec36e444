/*
 * Replays one recorded run: a header with its facts, a player that walks through the steps, and a
 * short timeline of the latest interactions. Steps and interactions are separate lists in the
 * record, joined by step number when a step is shown. Only the player has state, namely its
 * position and whether it runs, which is why another run needs another key. The compact form drops
 * the header's texts and the timeline and plays more slowly.
 */
import { useEffect, useState } from 'react'
import type { CuaRunRecord, InteractionTraceEntry } from '../../window-bridge/automation-traces.ts'
import { deriveCuaTraceJourney } from '../../window-bridge/trace-journey.ts'
import { stripMd } from '../deliveries/plain-text.ts'
import { IconButton, icons, ScrollArea } from '../kit/index.ts'
import { Fact, VerifiedFact } from './fact.tsx'
import {
  formatCuaAction,
  formatTraceRunnerLabel,
  interactionForStep,
  latestTaggedInteraction,
  prettyAppFamily,
  prettyOwner,
  prettyRate,
  prettySignal,
  prettyTaskFlow,
  traceTimeAgo,
  windowText,
} from './trace-texts.ts'
import './trace-replay.css'

/**
 * How long a step stays before the next one. A run of 4 steps played from the start stops by
 * itself after 4.4 seconds, since the last step is given its full time too.
 */
const STEP_MS = 1_100
const COMPACT_STEP_MS = 1_500
/**
 * Has to stay above 0, because `slice(-0)` would return the whole list instead of none of it.
 */
const RECENT_ENTRIES = 5

type CuaTraceReplayProps = {
  trace: CuaRunRecord
  /** In a card of the chat, which tells the rest itself. */
  compact?: boolean
}

/** One run, step by step. Give another run another `key`. */
export function CuaTraceReplay({ trace, compact = false }: CuaTraceReplayProps) {
  // `StepPlayer` reads the last step without checking that there is one, so a run without steps
  // must not get that far.
  if (trace.steps.length === 0) {
    return (
      <section className="trace-block">
        <h3>{stripMd(trace.summary ?? '') || 'Computer-use trace'}</h3>
        <p>Trace saved without step details.</p>
      </section>
    )
  }
  return (
    <div className="trace-replay" data-compact={compact}>
      <RunHeader trace={trace} compact={compact} />
      <StepPlayer trace={trace} stepMs={compact ? COMPACT_STEP_MS : STEP_MS} />
      {!compact && trace.interactionTrace.length > 0 && <RecentTimeline entries={trace.interactionTrace} />}
    </div>
  )
}

function RunHeader({ trace, compact }: { trace: CuaRunRecord; compact: boolean }) {
  const { success, source, model, metrics, summary, instruction } = trace
  // The full record carries the raw interactions, so the counts and the route are derived here,
  // where the cards of the list read them ready-made from the summary.
  const journey = deriveCuaTraceJourney(trace.interactionTrace)
  // Supplies both the flow badge and the origin window, so the two come from the same entry. It is
  // undefined when no entry is tagged, and both are then left out.
  const tagged = latestTaggedInteraction(trace)
  const origin = tagged?.taskOriginWindow
  const { offOriginSegmentCount, maxOffOriginSpan, returnLoopCount } = journey
  // `metrics` can be missing as a whole. The count is then 0 and its badge is not drawn.
  const recoveryEvents = metrics?.recoveryEvents ?? 0
  return (
    <section className="trace-block">
      <div className="trace-facts">
        <Fact tone={success ? 'success' : 'error'}>{success ? 'Verified run' : 'Incomplete run'}</Fact>
        <Fact tone="accent">{source === 'control_browser' ? 'Browser' : 'Desktop'}</Fact>
        <Fact>{formatTraceRunnerLabel(trace.runner)}</Fact>
        <Fact>{prettyAppFamily(trace.appFamily)}</Fact>
        <Fact>{prettyOwner(trace)}</Fact>
        <Fact>{prettyTaskFlow(tagged?.taskFlowKind)}</Fact>
        <Fact tone="accent">{model || 'unknown'}</Fact>
        <Fact>{prettyRate(metrics?.verificationRate)}</Fact>
        <Fact tone={maxOffOriginSpan > 1 ? 'accent' : 'plain'}>
          {offOriginSegmentCount > 0 && `Away ${offOriginSegmentCount}/${maxOffOriginSpan}`}
        </Fact>
        <Fact tone="accent">{returnLoopCount > 0 && `${returnLoopCount} loop${returnLoopCount === 1 ? '' : 's'}`}</Fact>
        <Fact tone="caution">{recoveryEvents > 0 && `${recoveryEvents} recovery`}</Fact>
        <time>{traceTimeAgo(trace.createdAt)}</time>
      </div>
      {!compact && (
        <>
          <h3>{stripMd(summary ?? '') || instruction}</h3>
          <p>{instruction}</p>
          {origin?.ownerName && <p>Origin window: {windowText(origin)}</p>}
          {journey.summary && <p>Route: {journey.summary}</p>}
          {journey.graphSummary && <p>Workspace graph: {journey.graphSummary}</p>}
        </>
      )}
    </section>
  )
}

/**
 * `at` is a place in `steps`, not a step number. Needs at least one step, which `CuaTraceReplay`
 * checks beforehand.
 */
function StepPlayer({ trace, stepMs }: { trace: CuaRunRecord; stepMs: number }) {
  const { steps, path } = trace
  const last = steps.length - 1
  const [at, setAt] = useState(0)
  const [isPlaying, setPlaying] = useState(false)
  // One timeout per step rather than an interval: a change of `at` reruns the effect, and the
  // cleanup drops the pending timer. A step chosen by hand during play therefore gets its full
  // time. At the last step the timer ends the play instead of moving on, and the button shows
  // "Play" again.
  useEffect(() => {
    if (!isPlaying || last < 1) return
    const timer = setTimeout(() => (at < last ? setAt(at + 1) : setPlaying(false)), stepMs)
    return () => clearTimeout(timer)
  }, [isPlaying, at, last, stepMs])
  // `Math.min` keeps the place within the list should the record come with fewer steps. Place and
  // number can differ: with steps numbered 1, 2 and 4, the place 2 shows "Step 4 / 4".
  const step = steps[Math.min(at, last)]!
  /** A step in which the model only spoke is counted and not kept. */
  const highestStep = Math.max(steps.length, steps[last]!.stepNumber)
  // Looked up by step number, since the two lists need not line up by place. Without a matching
  // entry the step reads "Unverified", the note about missing signals appears and the window lines
  // are left out.
  const entry = interactionForStep(trace, step.stepNumber)
  return (
    <section className="trace-block">
      <div className="trace-controls">
        <IconButton place="row" icon={icons.undo} label="First step" onClick={() => setAt(0)} />
        <IconButton
          place="row"
          icon={isPlaying ? icons.pause : icons.play}
          label={isPlaying ? 'Pause replay' : 'Play replay'}
          onClick={() => setPlaying(!isPlaying)}
        />
        <IconButton place="row" icon={icons.onward} label="Next step" onClick={() => setAt(Math.min(last, at + 1))} />
        <span role="status">
          Step {step.stepNumber} / {highestStep}
        </span>
        <span>{path.slice(path.lastIndexOf('/') + 1)}</span>
      </div>
      <ScrollArea axis="horizontal" className="trace-strip" role="group" aria-label="Steps">
        {steps.map(({ stepNumber, success }, place) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: the steps of a record never change.
            key={place}
            type="button"
            title={`Step ${stepNumber}`}
            aria-pressed={place === at}
            data-success={success}
            onClick={() => setAt(place)}
          >
            {stepNumber}
          </button>
        ))}
      </ScrollArea>
      <div className="trace-details">
        <div>
          <h4>Actions</h4>
          {step.actions.map((action, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above
            <p key={place}>{`${place + 1}. ${formatCuaAction(action)}`}</p>
          ))}
          {step.error && <p data-failed>{step.error}</p>}
        </div>
        <div>
          <h4>Verification</h4>
          <div className="trace-facts">
            <VerifiedFact verified={entry?.verified} />
            <Fact tone="caution">{entry?.failureKind && prettySignal(entry.failureKind)}</Fact>
            {[...new Set(entry?.changedSignals)].map((signal) => (
              <Fact key={signal}>{prettySignal(signal)}</Fact>
            ))}
          </div>
          {!entry?.changedSignals.length && <p>No explicit state-change signals recorded.</p>}
          {entry && <EntryPlace entry={entry} />}
        </div>
      </div>
    </section>
  )
}

/** Where a step took place. */
function EntryPlace({ entry }: { entry: InteractionTraceEntry }) {
  // The owner of the window goes before the frontmost app. When owner and title are all missing,
  // `windowText` returns a blank text and the first line is not drawn.
  const { windowOwner, frontmostApp, windowTitle, workspaceSummary, taskFlowKind, taskOriginWindow: origin } = entry
  const place = windowText({ ownerName: windowOwner || frontmostApp, title: windowTitle })
  const title = origin?.title ? ` (${origin.title})` : ''
  // The origin is told only with an owner; a title alone is dropped. For a handoff from the owner
  // "Notes" with the title "Draft" the line reads "Cross-app handoff · Origin Notes (Draft)".
  // Without a flow kind it begins with "Task flow" instead.
  const from = origin?.ownerName ? ` · Origin ${origin.ownerName}${title}` : ''
  return (
    <>
      {place && <p>{place}</p>}
      {workspaceSummary && <p>{workspaceSummary}</p>}
      {(taskFlowKind || from) && <p>{(prettyTaskFlow(taskFlowKind) ?? 'Task flow') + from}</p>}
    </>
  )
}

/**
 * Newest first: of 8 entries it shows the 8th down to the 4th, and of 3 entries all. `slice` makes
 * a copy, so `reverse` leaves the order in the record alone, on which the lookup of the latest
 * tagged entry depends.
 */
function RecentTimeline({ entries }: { entries: InteractionTraceEntry[] }) {
  return (
    <section className="trace-block">
      <h4>Recent Timeline</h4>
      {entries
        .slice(-RECENT_ENTRIES)
        .reverse()
        .map((entry, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the entries of a record never change.
          <div key={place} className="trace-entry">
            <div className="trace-facts">
              <span>Step {entry.stepNumber}</span>
              <VerifiedFact verified={entry.verified} />
              <span>{entry.actions.map(({ type }) => type).join(', ')}</span>
            </div>
            <EntryPlace entry={entry} />
          </div>
        ))}
    </section>
  )
}
