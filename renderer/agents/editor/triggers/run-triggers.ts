/** When an agent runs: on request, by the clock, or after others. What makes it run are its schedule and its triggers. */
import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'

export type AgentTrigger = AgentStatusRow['triggers'][number]
export type FrequencyMode = 'on_demand' | 'on_schedule' | 'on_agent_done'
export type FrequencyValue = {
  mode: FrequencyMode
  /** A cron expression, or empty. */
  schedule: string
  /** In the order in which they were chosen. */
  upstreamAgentIds: string[]
}

export const TABS: readonly { value: FrequencyMode; label: string }[] = [
  { value: 'on_demand', label: 'On demand' },
  { value: 'on_schedule', label: 'On schedule' },
  { value: 'on_agent_done', label: 'On agent done' },
]

type Hints = { persistedMode: string | undefined; hasHierarchyReports: boolean }

export function deriveMode(schedule: string, triggers: AgentTrigger[], hints: Hints): FrequencyMode {
  const persisted = TABS.find(({ value }) => value === hints.persistedMode)
  if (persisted) return persisted.value
  if (triggers.some(wakesOnCompletion)) return 'on_agent_done'
  if (schedule.trim()) return 'on_schedule'
  return hints.hasHierarchyReports ? 'on_agent_done' : 'on_demand'
}

export function deriveUpstreamIds(triggers: AgentTrigger[]): string[] {
  const trigger = triggers.find(wakesOnCompletion)
  return trigger ? upstreamIdsOf(trigger) : []
}

/** What else starts the agent. It was set up in a chat with the agent, and is changed there. */
export function describeOtherStarts(triggers: AgentTrigger[]): string[] {
  const starts = triggers.flatMap(({ type, enabled, config }) => {
    if (!enabled) return []
    if (type === 'webhook') return ['when another program calls its address']
    if (type !== 'file_watch' || typeof config?.['path'] !== 'string') return []
    const { path, pattern } = config
    return [`for new files in ${path}${typeof pattern === 'string' && pattern ? ` (${pattern})` : ''}`]
  })
  return [...new Set(starts)]
}

/** Each way to run leaves out what belongs to the others. */
export function applyTabSwitch(value: FrequencyValue): FrequencyValue {
  if (value.mode === 'on_agent_done') return value
  return { ...value, upstreamAgentIds: [], ...(value.mode === 'on_demand' && { schedule: '' }) }
}

/** All other triggers stay as they are. */
export function applyAgentCompletionTrigger(
  triggers: AgentTrigger[],
  { mode, upstreamAgentIds }: Pick<FrequencyValue, 'mode' | 'upstreamAgentIds'>,
  now = Date.now(),
): AgentTrigger[] {
  const others = triggers.filter(({ type }) => type !== 'agent_completion')
  if (mode !== 'on_agent_done' || upstreamAgentIds.length === 0) return others
  const config = { upstreamAgentIds }
  return [...others, { id: `t-completion-${now}`, type: 'agent_completion', enabled: true, config }]
}

/** The first loop of agents that wake each other, in that order; it begins and ends with the same one. */
export function detectWakeCycle(agents: { id: string; triggers: AgentTrigger[] }[]): string[] | null {
  const wakes = new Map<string, string[]>()
  for (const { id, triggers } of agents) {
    for (const upstreamId of triggers.filter(wakesOnCompletion).flatMap(upstreamIdsOf)) {
      const woken = wakes.get(upstreamId)
      if (woken) woken.push(id)
      else wakes.set(upstreamId, [id])
    }
  }

  const finished = new Set<string>()
  for (const { id: start } of agents) {
    const path = [{ id: start, next: 0 }]
    const placeOf = new Map([[start, 0]])
    while (path.length > 0) {
      const step = path.at(-1)!
      const woken = finished.has(step.id) ? undefined : wakes.get(step.id)?.[step.next++]
      if (woken === undefined) {
        finished.add(step.id)
        placeOf.delete(step.id)
        path.pop()
      } else if (placeOf.has(woken)) {
        return [...path.slice(placeOf.get(woken)).map(({ id }) => id), woken]
      } else if (!finished.has(woken)) {
        placeOf.set(woken, path.length)
        path.push({ id: woken, next: 0 })
      }
    }
  }
  return null
}

function wakesOnCompletion({ type, enabled }: AgentTrigger): boolean {
  return type === 'agent_completion' && enabled
}

/** The records are as somebody else may have written them. */
function upstreamIdsOf({ config }: AgentTrigger): string[] {
  const ids: unknown = (config as Record<string, unknown> | undefined)?.upstreamAgentIds
  return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []
}
