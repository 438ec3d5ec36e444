/** What is done with a whole agent: it moves to another organisation, is deleted, or leaves as a file. */
import { create } from 'zustand'
import type { AgentSpec } from '../../../window-bridge/agent-specs.ts'
import type { AgentsBridge } from '../../../window-bridge/agents-bridge.ts'
import type { MarketplaceBridge } from '../../../window-bridge/marketplace-bridge.ts'
import type { OrgRecord } from '../../../window-bridge/organisation.ts'
import type { OrganisationBridge } from '../../../window-bridge/organisation-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import type { NoticeKind } from '../notices.ts'
import { exportJsonString, shareSnippet } from './exported-agent.ts'

/**
 * How long a notice stays; failures get longer than successes where `FAILED_MS` is used.
 */
const DONE_MS = 2_500
const FAILED_MS = 3_500
const COPIED_MS = 1_800

type AgentRef = { id: string; name: string }

type State = {
  /** Whose new organisation is being chosen. */
  moving: AgentRef | null
  /** The main process is at work on these. */
  movingAgent: string | null
  /**
   * An id here means that the call is still under way. It blocks a second call for the same agent
   * and drives the busy labels.
   */
  deletingAgent: string | null
  exportingAgent: string | null
  /** Who is about to be deleted. */
  deleting: AgentRef | null
  /**
   * The export that the dialog shows; null closes it. The name is the one from the list, as the
   * config carries its own.
   */
  exported: { agentName: string; config: AgentSpec } | null
}

type Actions = {
  askWhereTo(agent: AgentRef | null): void
  moveAgentToOrg(agent: AgentRef, org: OrgRecord): Promise<void>
  askToDelete(agent: AgentRef | null): void
  confirmDeleteAgent(): Promise<void>
  openExportModal(agent: AgentRef): Promise<void>
  closeExportModal(): void
  copyExportToClipboard(): Promise<void>
  shareExportToCommunity(): Promise<void>
}

type Dependencies = {
  /**
   * Just the three calls used here, so that a test can stand in for them without a whole bridge.
   */
  bridge: Pick<AgentsBridge, 'deleteAgent'> &
    Pick<OrganisationBridge, 'moveAgentToOrg'> &
    Pick<MarketplaceBridge, 'exportAgent'>
  writeClipboard: (text: string) => Promise<void>
  refreshAgents: () => Promise<void>
  refreshChart: () => Promise<void>
  closeDrawerOf: (agentId: string) => void
  tell: (kind: NoticeKind, text: string, forMs: number, tone?: 'done' | 'error') => void
}

export function createAgentActions(dependencies: Dependencies) {
  const { bridge, writeClipboard, refreshAgents, refreshChart, closeDrawerOf, tell } = dependencies

  return create<State & Actions>((set, get) => {
    // Settles the write first, so a refused clipboard ends in a notice and not in a rejected
    // promise.
    async function copy(text: string, copied: { text: string; forMs: number }, failed: string) {
      const written = await settle(writeClipboard(text))
      if (written.ok) tell('export', copied.text, copied.forMs)
      else tell('export', failed, DONE_MS, 'error')
    }

    return {
      moving: null,
      movingAgent: null,
      deletingAgent: null,
      exportingAgent: null,
      deleting: null,
      exported: null,

      askWhereTo: (moving) => set({ moving }),
      async moveAgentToOrg({ id, name }, org) {
        // A second click for the same agent is ignored while the first is at work.
        if (get().movingAgent === id) return
        set({ movingAgent: id })
        const call = await settle(bridge.moveAgentToOrg(id, org.id))
        // There are two ways to fail: the call itself breaks, or it comes back with a refusal.
        // Both are brought into one shape, so a single branch below reports them.
        const answer = call.ok ? call.value : { success: false as const, error: call.error }
        if (answer.success) {
          tell('move', `Moved ${name} to ${org.name}`, DONE_MS)
          // While the call ran, the user may have closed the dialog or opened it for somebody
          // else. Only the question about this agent is cleared.
          if (get().moving?.id === id) set({ moving: null })
          closeDrawerOf(id)
          // Awaited before the id is cleared below, so the button stays busy until the lists are
          // up to date.
          await refreshAgents()
          await refreshChart()
        } else {
          tell('move', answer.error || 'Move failed', FAILED_MS, 'error')
        }
        // Another move may have put its own id here in the meantime, and that one must stay.
        if (get().movingAgent === id) set({ movingAgent: null })
      },

      askToDelete: (deleting) => set({ deleting }),
      // Takes the agent from the store and not from the caller, so nothing is deleted that wasn't
      // asked about first. Without a question it does nothing.
      async confirmDeleteAgent() {
        const { deleting, deletingAgent } = get()
        if (!deleting || deletingAgent === deleting.id) return
        // Copied before the wait, since `deleting` may be another agent or null by the time the
        // answer comes.
        const { id, name } = deleting
        set({ deletingAgent: id })
        const answer = await settle(bridge.deleteAgent(id))
        if (answer.ok) {
          // The list is refreshed first, then the dialog and the drawer close, and the notice
          // comes last. A failure skips all this and leaves `deleting` set, so that the user can
          // try again.
          await refreshAgents()
          if (get().deleting?.id === id) set({ deleting: null })
          closeDrawerOf(id)
          tell('delete', `${name} deleted forever`, DONE_MS)
        } else {
          tell('delete', answer.error, FAILED_MS, 'error')
        }
        if (get().deletingAgent === id) set({ deletingAgent: null })
      },

      async openExportModal({ id, name }) {
        if (get().exportingAgent === id) return
        set({ exportingAgent: id })
        const call = await settle(bridge.exportAgent(id))
        // A broken call already has the shape of a failed answer, so both can be read alike.
        const answer = call.ok ? call.value : call
        // An answer that is ok but has no config counts as a failure, and gets the general text if
        // it brings no error. The dialog opens only with something to show.
        if (answer.ok && answer.config) set({ exported: { agentName: name, config: answer.config } })
        else tell('export', ('error' in answer && answer.error) || 'Export failed', DONE_MS, 'error')
        if (get().exportingAgent === id) set({ exportingAgent: null })
      },
      closeExportModal: () => set({ exported: null }),
      async copyExportToClipboard() {
        const { exported } = get()
        if (!exported) return
        const copied = { text: 'Copied to clipboard', forMs: COPIED_MS }
        await copy(exportJsonString(exported.config), copied, 'Copy failed — select and copy manually')
      },
      async shareExportToCommunity() {
        const { exported } = get()
        if (!exported) return
        // Shown for longer than the plain copy, as it also says what to do next.
        const copied = { text: 'Shareable JSON copied — paste to registry', forMs: DONE_MS }
        await copy(shareSnippet(exported.config), copied, 'Copy failed')
      },
    }
  })
}
