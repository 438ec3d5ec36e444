/*
 * Shows an agent's last run in one of three ways: a start time with a pulsing dot while it runs, a
 * short text if it has never run, or start and finish with the duration between them.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { StatusDot, useHour } from '../../kit/index.ts'
import { hasFailed, isRunning } from '../agent-health.ts'
import { formatClockTime, formatDuration } from '../run-times.ts'
import './run-timeline.css'

/** From when to when an agent has run last. */
export function RunTimeline({ agent }: { agent: AgentStatusRow }) {
  const { lastRunStartedAt: start, lastRunFinishedAt: finish } = agent
  useHour()
  if (isRunning(agent)) {
    return (
      <div className="run-timeline" data-running>
        {formatClockTime(start)}
        <span>
          <StatusDot state="complete" size={5} pulsing />
          running…
        </span>
      </div>
    )
  }
  // With just one of the two times known, the other side shows a dash and the duration is left
  // out.
  if (!start && !finish) return <div className="run-timeline">Never run</div>
  // The same dot stands at both ends, so a failed run is marked at its start as well.
  const dot = <StatusDot state={hasFailed(agent) ? 'error' : 'idle'} size={4} />
  return (
    <div className="run-timeline">
      {formatClockTime(start)}
      <i>
        {dot}
        <s />
        {start && finish ? <small>{formatDuration(finish - start)}</small> : null}
        <s />
        {dot}
      </i>
      {formatClockTime(finish)}
    </div>
  )
}
