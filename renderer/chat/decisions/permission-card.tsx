/*
 * Shows one permission question with the tool's name, description and arguments, and passes the
 * chosen option to the session store. The arguments come from `formatInput` in two forms, and the
 * reading area decides which of them is seen. The card may stay mounted while the queue moves on,
 * so what belongs to one question is tied to its `questionId`: the answered state, the reading
 * time and the expanded area.
 */
import { useState } from 'react'
import { Badge, DecisionButtons, icons, useReadingTime } from '../../kit/index.ts'
import type { PermissionRequest } from '../../state/session-tab.ts'
import { useSessionStore } from '../../stores.ts'
import { withMarksShown } from '../asked-text.ts'
import { DecisionCard } from './decision-card.tsx'
import { formatInput } from './permission-input.ts'
import { ReadingArea } from './reading-area.tsx'
import './permission-card.css'

/**
 * Looked up by the exact tool title, upper and lower case included; other titles get the general
 * tool icon.
 */
const TOOL_ICONS = new Map([
  ['Bash', icons.terminal],
  ['Edit', icons.edit],
  ['Write', icons.edit],
  ['WebSearch', icons.language],
  ['WebFetch', icons.language],
])

type PermissionCardProps = {
  tabId: string
  /** The first of the tab's queue. */
  permission: PermissionRequest
  /** How many wait, this one included. */
  queueLength?: number
}

/** Asks whether a tool may run. The next question of the queue takes the place of one that was answered. */
export function PermissionCard({ tabId, permission, queueLength = 1 }: PermissionCardProps) {
  const { questionId, toolTitle, toolDescription, toolInput, options } = permission
  const respondPermission = useSessionStore((state) => state.respondPermission)
  // Holds the id and not a mere flag: when the next question arrives the ids differ, so the
  // buttons open again without a reset.
  const [answeredId, setAnsweredId] = useState<string | null>(null)
  // Until this is true the buttons are in the state `busy`, so that a question that has just
  // appeared is not answered by a click meant for something else.
  const isReadable = useReadingTime(questionId)
  // Secrets are already masked in both forms here, so expanding the area does not reveal them. An
  // input without fields gives an empty list, and the area is left out.
  const given = formatInput(toolInput)
  const Icon = TOOL_ICONS.get(toolTitle) ?? icons.tool
  // The question is marked as answered before the store is told, so the buttons change without
  // waiting for the queue to move.
  const answer = (optionId: string) => {
    setAnsweredId(questionId)
    respondPermission(tabId, questionId, optionId)
  }
  return (
    <DecisionCard kind="permission" title="Permission Required">
      <div className="permission-tool">
        <Icon size={14} />
        {toolTitle}
      </div>
      {toolDescription && <p dir="auto">{withMarksShown(toolDescription)}</p>}
      {given.length > 0 && (
        <ReadingArea key={questionId} look="tool-input" label={`What ${toolTitle} would be given`}>
          {(isExpanded) =>
            given.map(({ name, short, whole }) => (
              <div key={name}>
                <span>{name}: </span>
                {isExpanded ? whole : short}
              </div>
            ))
          }
        </ReadingArea>
      )}
      <DecisionButtons
        choices={options.map(({ optionId, kind, label }) => ({ id: optionId, label, tone: toneOf(kind, label) }))}
        state={answeredId === questionId ? 'answered' : isReadable ? 'open' : 'busy'}
        onChoose={answer}
      >
        {queueLength > 1 && <Badge>+{queueLength - 1} more</Badge>}
      </DecisionButtons>
    </DecisionCard>
  )
}

function toneOf(kind: string, label: string): 'allow' | 'deny' | 'neutral' {
  if (kind === 'allow' || /allow|yes/i.test(label)) return 'allow'
  return kind === 'deny' || /deny|no|reject/i.test(label) ? 'deny' : 'neutral'
}
