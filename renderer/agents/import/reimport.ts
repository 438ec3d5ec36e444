/** Makes another agent of what an imported one was made from. The one that is there stays as it is. */
import { create } from 'zustand'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { MarketplaceBridge } from '../../../window-bridge/marketplace-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import type { NoticeKind } from '../notices.ts'

const DONE_MS = 2_800
const FAILED_MS = 4_000

type State = {
  /** The user is being asked about it. */
  asked: AgentStatusRow | null
  /** One at a time. */
  reimporting: string | null
  /** The source is out of reach, but what came from it then is still here. */
  fallback: { agentId: string; agentName: string; error: string } | null
}

type Actions = {
  ask(agent: AgentStatusRow | null): void
  runReImport(agent: AgentStatusRow, options?: { useCached?: boolean }): Promise<void>
  closeFallback(): void
  takeCachedVersion(): Promise<void>
}

type Dependencies = {
  bridge: Pick<MarketplaceBridge, 'reImportAgent'>
  findAgent: (agentId: string) => AgentStatusRow | undefined
  refreshAgents: () => Promise<void>
  tell: (kind: NoticeKind, text: string, forMs: number, tone?: 'done' | 'error') => void
  clearNotice: (kind: NoticeKind) => void
}

export function createReimport({ bridge, findAgent, refreshAgents, tell, clearNotice }: Dependencies) {
  return create<State & Actions>((set, get) => ({
    asked: null,
    reimporting: null,
    fallback: null,

    ask: (asked) => set({ asked }),
    async runReImport({ id, name }, { useCached = false } = {}) {
      // A request made while another is running is dropped, not queued. It returns before asked is
      // cleared, so its dialog stays open.
      if (get().reimporting !== null) return
      // The dialog closes and the lock is taken in one update before the first await, so two quick
      // clicks cannot start two calls.
      set({ asked: null, reimporting: id })
      clearNotice('reimport')
      const call = await settle(bridge.reImportAgent(id, { useCached }))
      // Failure has two levels: the call may break, or it may answer that it could not re-import.
      // Both carry ok and error, so one branch serves them.
      const answer = call.ok ? call.value : call
      if (answer.ok) {
        await refreshAgents()
        const { newAgentName, latest } = answer
        tell('reimport', `Re-imported "${newAgentName || name}" — ${latest ? 'latest' : 'cached'} version.`, DONE_MS)
        set({ fallback: null })
      } else {
        const error = answer.error || 'Re-import failed.'
        // A broken call has no canFallback field, hence the test with in. If the cached version
        // was itself what failed, it is not offered again and the error goes out as a notice.
        const canFallback = 'canFallback' in answer && answer.canFallback && !useCached
        if (canFallback) set({ fallback: { agentId: id, agentName: name, error } })
        else tell('reimport', error, FAILED_MS, 'error')
      }
      // Released last, so the lock also covers the refresh of the list.
      set({ reimporting: null })
    },
    closeFallback: () => set({ fallback: null }),
    async takeCachedVersion() {
      // Looked up before fallback is cleared, since the agentId would go with it. If the agent is
      // no longer found, the dialog just closes.
      const agent = findAgent(get().fallback?.agentId ?? '')
      set({ fallback: null })
      if (agent) await get().runReImport(agent, { useCached: true })
    },
  }))
}
