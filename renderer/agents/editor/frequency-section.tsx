/*
 * Works out from schedule, triggers and organisation chart how an agent is started, and hands that
 * to the picker. Values of the draft win over those of the stored agent, and a change in the
 * picker goes back into the draft through `changeFrequency`. Starts that the picker does not show
 * are named in a note below it.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { Note } from '../../kit/index.ts'
import { useTarvioAgents } from '../../org/index.ts'
import { useDepartmentStore } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { triggersWith } from './agent-drafts.ts'
import { scheduleInWords } from './schedule/schedule-words.ts'
import { FrequencyPicker } from './triggers/frequency-picker.tsx'
import { chartAround, deriveHierarchyReportsForAgent } from './triggers/hierarchy-reports.ts'
import {
  applyAgentCompletionTrigger,
  deriveMode,
  deriveUpstreamIds,
  describeOtherStarts,
  detectWakeCycle,
  type FrequencyValue,
} from './triggers/run-triggers.ts'

/** When the agent runs, with what follows from its place in the organisation. */
export function FrequencySection({ agent }: { agent: AgentStatusRow }) {
  const { useDrafts } = useAgentsPage()
  const { agents } = useTarvioAgents()
  // The selector builds a new object on each call. Without the shallow comparison it would look
  // changed every time, and the memo below, which depends on `units`, would be worthless.
  const units = useDepartmentStore(useShallow(({ orgs, divisions, departments }) => ({ orgs, divisions, departments })))
  const draft = useDrafts(({ drafts }) => drafts[agent.id]?.frequency)
  const { reports, source } = useMemo(
    () => deriveHierarchyReportsForAgent(agent.id, chartAround(agent, { ...units, agents })),
    [agent, units, agents],
  )
  // With `??`, an empty schedule in the draft counts as a choice and does not bring the stored one
  // back.
  const schedule = draft?.schedule ?? agent.schedule ?? ''
  const triggers = triggersWith(agent, draft)
  const value: FrequencyValue = {
    mode: deriveMode(schedule, triggers, {
      persistedMode: draft?.mode ?? agent.frequencyMode,
      hasHierarchyReports: reports.length > 0,
    }),
    schedule,
    upstreamAgentIds: deriveUpstreamIds(triggers),
  }
  // Tries a candidate without storing it: its id is added to the present upstream ids, and the
  // resulting triggers stand in for this agent's own in the list that is checked. If B already
  // waits for A, then offering B to A would close the loop A, B, A. Other agents count with their
  // stored triggers, not with their drafts.
  const wouldCycle = (upstreamId: string) => {
    const upstreamAgentIds = [...value.upstreamAgentIds, upstreamId]
    const proposed = applyAgentCompletionTrigger(triggers, { mode: 'on_agent_done', upstreamAgentIds })
    return detectWakeCycle(
      agents.map(({ id, triggers }) => ({ id, triggers: id === agent.id ? proposed : (triggers ?? []) })),
    )
  }
  const isLocked = reports.length > 0 // which shows its schedule, too
  // An agent can have a schedule besides its completion triggers. In this mode the note has to
  // name it, so `0 9 * * 1-5` is added there in words.
  const hidesSchedule = value.mode === 'on_agent_done' && schedule !== '' && !isLocked
  const otherStarts = [...(hidesSchedule ? [scheduleInWords(schedule)] : []), ...describeOtherStarts(triggers)]
  return (
    <>
      <FrequencyPicker
        value={value}
        onChange={(next) => useDrafts.getState().changeFrequency(agent.id, next)}
        sameOrgAgents={agents.filter(({ id, orgId }) => id !== agent.id && orgId === agent.orgId)}
        wouldCycle={wouldCycle}
        hierarchyReports={reports}
        hierarchyReportSource={source}
        lockToAgentDone={isLocked}
      />
      {otherStarts.length > 0 && (
        <Note>It also runs {otherStarts.join(', and ')}. Ask it in its chat to change that.</Note>
      )}
    </>
  )
}
