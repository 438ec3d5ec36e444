/** What the user has changed about agents and not yet saved. It outlives the drawer, but not the visit to the page. */
import { create } from 'zustand'
import type { AgentPatch } from '../../../window-bridge/agent-data.ts'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { AgentsBridge } from '../../../window-bridge/agents-bridge.ts'
import type { DesktopServicesBridge } from '../../../window-bridge/desktop-services-bridge.ts'
import type { ModelsBridge } from '../../../window-bridge/models-bridge.ts'
import type { CustomApi } from '../../../window-bridge/providers.ts'
import { settle } from '../../../window-bridge/result.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { adapterOf, isOfPlan } from './model-options.ts'
import {
  type AgentTrigger,
  applyAgentCompletionTrigger,
  applyTabSwitch,
  type FrequencyValue,
} from './triggers/run-triggers.ts'

const SAVED_MS = 1_500

type DraftTexts = { name: string; promptToFollow: string; model: string; workingDirectory: string }
/** The user changes these three together. */
type DraftFrequency = FrequencyValue
export type AgentDraft = Partial<DraftTexts & { frequency: DraftFrequency }>

type State = {
  drafts: Readonly<Record<string, AgentDraft>>
  savingAgents: ReadonlySet<string>
  /** Told for a moment. */
  savedAgents: ReadonlySet<string>
  errors: Readonly<Record<string, string>>
  customApis: readonly CustomApi[]
}

type Actions = {
  edit(agentId: string, change: AgentDraft): void
  changeFrequency(agentId: string, value: FrequencyValue): void
  chooseFolder(agentId: string): Promise<void>
  saveAgentProperties(agentId: string): Promise<void>
  loadCustomApis(): Promise<void>
}

type Dependencies = {
  bridge: Pick<AgentsBridge, 'updateAgent'> &
    Pick<ModelsBridge, 'customApiList'> &
    Pick<DesktopServicesBridge, 'selectDirectory'>
  /** As the main process has last told of it. */
  findAgent: (agentId: string) => AgentStatusRow | undefined
  refreshAgents: () => Promise<void>
}

export function createAgentDrafts({ bridge, findAgent, refreshAgents }: Dependencies) {
  return create<State & Actions>((set, get) => {
    const tellError = (agentId: string, error: string) => set({ errors: { ...get().errors, [agentId]: error } })

    function tellSaved(agentId: string) {
      set({ savedAgents: new Set(get().savedAgents).add(agentId) })
      setTimeout(() => set({ savedAgents: without(get().savedAgents, agentId) }), SAVED_MS)
    }

    /** Or the next save would write them over what others have changed by then. What was typed meanwhile stays. */
    function dropSaved(agentId: string, sent: AgentDraft) {
      const agent = findAgent(agentId)
      const draft = get().drafts[agentId]
      if (!agent || !draft) return
      const left = Object.entries(draft).filter(([field, value]) => {
        if (value !== sent[field as keyof AgentDraft]) return true
        if (field === 'name' && !(value as string).trim()) return false // it keeps the name that it has
        return field !== 'frequency' && (value as string).trim() !== storedText(agent, field as keyof DraftTexts)
      })
      set({ drafts: { ...get().drafts, [agentId]: Object.fromEntries(left) } })
    }

    return {
      drafts: {},
      savingAgents: new Set(),
      savedAgents: new Set(),
      errors: {},
      customApis: [],

      edit: (agentId, change) =>
        set({ drafts: { ...get().drafts, [agentId]: { ...get().drafts[agentId], ...change } } }),
      changeFrequency: (agentId, value) => get().edit(agentId, { frequency: applyTabSwitch(value) }),
      async chooseFolder(agentId) {
        const folder = await answerOf(bridge.selectDirectory())
        if (folder) get().edit(agentId, { workingDirectory: folder })
      },
      async saveAgentProperties(agentId) {
        const agent = findAgent(agentId)
        if (!agent || get().savingAgents.has(agentId)) return
        const draft = get().drafts[agentId] ?? {}
        const patch = changesOf(agent, draft)
        tellError(agentId, '')
        if (Object.keys(patch).length === 0) {
          dropSaved(agentId, draft)
          return tellSaved(agentId)
        }
        set({ savingAgents: new Set(get().savingAgents).add(agentId) })
        const call = await settle(bridge.updateAgent(agentId, patch))
        set({ savingAgents: without(get().savingAgents, agentId) })
        if (!call.ok) return tellError(agentId, `Failed: ${call.error}`)
        if (!call.value.success) return tellError(agentId, call.value.error || 'Failed to update agent')
        tellSaved(agentId)
        await refreshAgents()
        dropSaved(agentId, draft)
      },
      async loadCustomApis() {
        const customApis = await answerOf(bridge.customApiList())
        if (Array.isArray(customApis)) set({ customApis })
      },
    }
  })
}

/** What a save of the draft would change. */
export function changesOf(agent: AgentStatusRow, draft: AgentDraft): AgentPatch {
  const name = (draft.name ?? agent.name).trim()
  const prompt = (draft.promptToFollow ?? agent.promptToFollow ?? mergeRoleAndGoal(agent)).trim()
  const { model = '', workingDirectory, frequency } = draft
  return {
    ...(name && name !== agent.name && { name }),
    ...(prompt !== storedText(agent, 'promptToFollow') && { promptToFollow: prompt }),
    ...(model && isOther(agent, model) && withAdapter(model)),
    ...(workingDirectory !== undefined &&
      workingDirectory !== storedText(agent, 'workingDirectory') && { workingDirectory }),
    ...(frequency && frequencyChanges(agent, frequency)),
  }
}

/** The list as the agent has it now, or a trigger that was added meanwhile would be lost. */
export function triggersWith({ triggers }: AgentStatusRow, frequency: FrequencyValue | undefined): AgentTrigger[] {
  return frequency ? applyAgentCompletionTrigger(triggers ?? [], frequency) : (triggers ?? [])
}

/** What the agent is told by when nobody has written a prompt for it. */
export function mergeRoleAndGoal({ role, goal }: AgentStatusRow): string {
  return [...new Set([role?.trim(), goal?.trim()])].filter(Boolean).join('\n\n')
}

function frequencyChanges(agent: AgentStatusRow, frequency: FrequencyValue): AgentPatch {
  const { schedule, mode } = frequency
  return {
    ...(schedule !== (agent.schedule ?? '') && { schedule }),
    triggers: triggersWith(agent, frequency),
    frequencyMode: mode, // without it the other two would decide, as they do when a chat changes them
  }
}

/** The same model may also run on a plan in place of a key. */
function isOther(agent: AgentStatusRow, model: string): boolean {
  return model !== agent.model || (isOfPlan(model) && adapterOf(model) !== agent.adapterType)
}

function withAdapter(model: string): AgentPatch {
  const adapterType = adapterOf(model)
  return { model, ...(adapterType && { adapterType }) }
}

function storedText(agent: AgentStatusRow, field: keyof DraftTexts): string {
  return (agent[field] ?? '').trim()
}

function without(agents: ReadonlySet<string>, agentId: string): ReadonlySet<string> {
  return new Set([...agents].filter((id) => id !== agentId))
}
