/*
 * Shows the events of one agent's run as a timeline below the agent's name. The run comes in as a
 * prop, and whether it is done or how many steps it has is derived from its events at each render;
 * the only state kept here is the user's choice to fold or unfold. Each event becomes a row by its
 * kind, and the icon and wording of tool calls come from `tool-actions.ts`.
 */
import { memo, type ReactNode, useState } from 'react'
import { icons, OneLine, repairBothForms } from '../../kit/index.ts'
import { AgentAvatar } from '../../org/index.ts'
import type { LiveRun, LiveRunEvent } from '../chat-store.ts'
import { formatTime, truncate } from '../texts.ts'
import { buildActionLabel, getActionIcon } from './tool-actions.ts'
import './live-agent-run.css'

/**
 * A longer error is cut to this length and gets an ellipsis, so that one failure doesn't fill the
 * timeline.
 */
const MAX_ERROR_CHARS = 80

type LiveAgentRunProps = { run: LiveRun; agentId: string; agentName: string }

/** What the agent does while the user waits for its answer. Folds when it is done. */
export function LiveAgentRun({ run, agentId, agentName }: LiveAgentRunProps) {
  const { events, completed, startedAt } = run
  // `null` means that the user has not chosen yet. A choice, once made, outlasts later events.
  const [choice, setChoice] = useState<boolean | null>(null)
  const isDone = events.some(({ kind }) => kind === 'done')
  // The closing event is no step: two tool calls, a thought and `done` read as "3 steps".
  const steps = events.filter(({ kind }) => kind !== 'done').length
  if (steps === 0 && (isDone || completed)) return null // as when its model could not be reached
  // `??` lets a chosen `false` stand. Without a choice the list is open while the run goes on and
  // folds with the `done` event; the first click then sets `true` and opens it again.
  const isOpen = choice ?? !isDone
  return (
    <section className="live-run" aria-label={`${agentName} at work`}>
      <AgentAvatar agentId={agentId} agentName={agentName} size={24} />
      <div>
        <header>
          <b>
            <OneLine>{agentName}</OneLine>
          </b>
          <span role="status">{isDone ? formatTime(startedAt) : 'working…'}</span>
        </header>
        {isDone && steps > 0 && (
          <button type="button" aria-expanded={isOpen} onClick={() => setChoice(!isOpen)}>
            {isOpen ? <icons.opened size={10} weight="bold" /> : <icons.closed size={10} weight="bold" />}
            {steps} {steps === 1 ? 'step' : 'steps'}
          </button>
        )}
        {events.length > 0 && (isOpen || !isDone) && (
          <ol>
            {events.map((event, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they are only ever added, and some models use an id again.
              <EventRow key={index} event={event} />
            ))}
          </ol>
        )}
      </div>
    </section>
  )
}

/** A run may have hundreds of them. */
const EventRow = memo(function EventRow({ event }: { event: LiveRunEvent }) {
  if (event.kind === 'done') return <TimelineRow icon={<icons.check size={14} />}>Done</TimelineRow>
  if (event.kind === 'thought') {
    return (
      <TimelineRow icon={<i className="live-run-thought" />}>
        <p>{repairBothForms(event.content).written}</p>
      </TimelineRow>
    )
  }
  // What is neither `done` nor a thought is treated as a tool call. The component is put into a
  // capitalised name because JSX takes lower-case names for HTML tags.
  const Icon = getActionIcon(event)
  return (
    <TimelineRow icon={<Icon size={14} />} failed={event.status === 'failed'}>
      <OneLine>
        {buildActionLabel(event)}
        {event.status === 'running' && ' …'}
      </OneLine>
      {event.status === 'failed' && event.error && <small>{truncate(event.error, MAX_ERROR_CHARS)}</small>}
    </TimelineRow>
  )
})

/**
 * The frame that rows of all three kinds share. Only tool calls pass `failed`; the default writes
 * `false` into the attribute for the others, so it is there on each row.
 */
function TimelineRow({ icon, failed = false, children }: { icon: ReactNode; failed?: boolean; children: ReactNode }) {
  return (
    <li data-failed={failed}>
      <span>{icon}</span>
      <div>{children}</div>
    </li>
  )
}
