/** Brings in agents from a repository on GitHub: one at once, several after the user has chosen among them. */
import { create } from 'zustand'
import type {
  DiscoveredTeam,
  GitHubAccess,
  GitHubImportStatus,
  TeamImportResult,
} from '../../../window-bridge/github-imports.ts'
import type { MarketplaceBridge } from '../../../window-bridge/marketplace-bridge.ts'
import type { OrganisationBridge } from '../../../window-bridge/organisation-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import { counted } from '../../org/counted.ts'
import type { NoticeKind } from '../notices.ts'
import { createTeamPicker, NO_BRIDGE, readDepartments, type TeamPicker } from './team-picker.ts'

/**
 * How long the summary of a team import stays up, in milliseconds.
 */
const SUMMARY_MS = 3_500

/**
 * The message and the picker exist in their own stages alone, so `kind` must be checked before
 * they can be read.
 */
export type ImportStage =
  | { kind: 'url-input' | 'discovering' | 'single-agent' }
  | { kind: 'discovery-error'; message: string }
  | { kind: 'team-picker'; usePicker: TeamPicker }

type State = {
  isOpen: boolean
  stage: ImportStage
  url: string
  /** As it is typed. */
  token: string
  /** The main process has one. */
  hasToken: boolean
  /** One agent is being imported. */
  busy: boolean
  progress: readonly GitHubImportStatus[]
}

type Actions = {
  openGitHubImport(): Promise<void>
  /** Not while one agent is being imported. */
  closeGitHubImport(): void
  /** At any time. What is under way goes on, and tells nothing any more. */
  leave(): void
  tryAnother(): void
  runGitHubImport(): Promise<void>
  clearStoredGitHubToken(): Promise<void>
  completeTeamImport(result: TeamImportResult): Promise<void>
}

type Dependencies = {
  bridge: Pick<
    MarketplaceBridge,
    | 'hasGitHubToken'
    | 'setGitHubToken'
    | 'clearGitHubToken'
    | 'discoverGitHubAgents'
    | 'importAgentFromGitHub'
    | 'onGitHubImportStatus'
    | 'importGitHubTeam'
    | 'onGitHubTeamImportStatus'
  > &
    Pick<OrganisationBridge, 'getSections'>
  /** Whether a section belongs to the organisation that the user looks at, into which the agents come. */
  isSectionShown: (sectionId: string) => boolean
  refreshAgents: () => Promise<void>
  tell: (kind: NoticeKind, text: string, forMs: number) => void
}

/**
 * What the dialog goes back to when it is left. The address, the token and `hasToken` are not in
 * it: they outlive closing, and the next opening empties the first two.
 */
const CLOSED = { isOpen: false, stage: { kind: 'url-input' }, busy: false, progress: [] } as const

export function createGitHubImport({ bridge, isSectionShown, refreshAgents, tell }: Dependencies) {
  return create<State & Actions>((set, get) => {
    /** Counts the dialogs and the imports in them: an answer for an earlier one changes nothing. */
    let current = 0

    // Both callers run after discovery has succeeded, so a typed token is not stored before it has
    // been used once. A failure to store it is not shown; the import goes on with the token in
    // `access`.
    async function saveToken({ token }: GitHubAccess) {
      if (!token) return
      const saved = await settle(bridge.setGitHubToken(token))
      if (saved.ok && saved.value.ok) set({ hasToken: true })
    }

    async function offerTeam(run: number, team: DiscoveredTeam, url: string, access: GitHubAccess) {
      await saveToken(access)
      const sections = await settle(bridge.getSections())
      // Two waits lie before this. If the dialog was left or opened anew meanwhile, the picker
      // must not appear in it.
      if (run !== current) return
      // If the sections cannot be read, the picker is still offered, with departments made from an
      // empty list.
      const departments = readDepartments(sections.ok ? sections.value : [], isSectionShown)
      const usePicker = createTeamPicker({ bridge, team, url, access, departments })
      set({ stage: { kind: 'team-picker', usePicker } })
    }

    async function runSingleAgentGitHubImport(run: number, url: string, access: GitHubAccess) {
      const show = (status: GitHubImportStatus) => {
        // Reads the list afresh for each status, as several arrive during one wait. Those of an
        // earlier run are dropped.
        if (run === current) set({ progress: [...get().progress, status] })
      }
      set({ stage: { kind: 'single-agent' }, busy: true, progress: [] })
      // Listens before the import starts, so that its first status is not missed.
      const unsubscribe = bridge.onGitHubImportStatus(show)
      await saveToken(access)
      const imported = await settle(bridge.importAgentFromGitHub(url, access))
      if (!imported.ok) show({ state: 'error', message: imported.error, code: 'unknown' })
      else {
        const answer = imported.value
        const { needsConfirmation, conflicts } = answer
        if (needsConfirmation && conflicts?.length) {
          console.warn('[github-import] dormant skill conflicts surfaced (no second-pass IPC in v1):', conflicts)
        }
        // The error may have come as a status already; then the one in the answer is not shown a
        // second time.
        const isTold = get().progress.at(-1)?.state === 'error'
        // Runs even if the dialog was left meanwhile, since the agent has been imported all the
        // same.
        if (answer.ok) await refreshAgents()
        else if (!isTold) show({ state: 'error', message: answer.error, code: 'unknown' })
      }
      unsubscribe()
      // After leaving, `busy` may belong to a newer import, which this one must not end.
      if (run === current) set({ busy: false })
    }

    return {
      ...CLOSED,
      url: '',
      token: '',
      hasToken: false,

      async openGitHubImport() {
        // Makes whatever was under way in the dialog before count as earlier, so its late answers
        // are ignored.
        current++
        set({ ...CLOSED, isOpen: true, url: '', token: '' })
        const answer = await settle(bridge.hasGitHubToken())
        set({ hasToken: answer.ok && answer.value.hasToken })
      },
      closeGitHubImport() {
        // Discovery holds the dialog open as well; `leave` itself does not ask.
        if (!get().busy && get().stage.kind !== 'discovering') get().leave()
      },
      leave() {
        current++
        set(CLOSED)
      },
      tryAnother: () => set({ stage: { kind: 'url-input' } }),

      async runGitHubImport() {
        const { busy, stage } = get()
        const url = get().url.trim()
        const token = get().token.trim()
        // Nothing is awaited between reading the state and setting the stage below, so two quick
        // clicks cannot both get past this.
        if (busy || stage.kind === 'discovering' || !url) return
        const run = ++current
        // A typed token goes before the stored one; with a blank field the stored one is asked
        // for.
        const access: GitHubAccess = token ? { token, useStoredToken: false } : { useStoredToken: true }
        set({ stage: { kind: 'discovering' }, progress: [] })
        const answer = await settle(bridge.discoverGitHubAgents({ url, ...access }))
        if (run !== current) return
        const failure = answer.ok ? whyNothing(answer.value) : answer.error
        if (failure !== null) return set({ stage: { kind: 'discovery-error', message: failure } })
        // A null `failure` means that the answer was fine and holds a team with at least one
        // agent, so the cast holds.
        const team = (answer as { value: DiscoveredTeam }).value
        if (team.agents.length === 1) await runSingleAgentGitHubImport(run, url, access)
        else await offerTeam(run, team, url, access)
      },
      async clearStoredGitHubToken() {
        const cleared = await settle(bridge.clearGitHubToken())
        // If clearing fails, the token still counts as saved and the button to remove it stays.
        if (cleared.ok && cleared.value.ok) set({ hasToken: false })
      },
      async completeTeamImport({ imported, failed }) {
        // The agents are read again before the dialog goes, so the wait falls while it is still
        // open.
        await refreshAgents()
        get().leave()
        // An import that neither brought in nor failed on an agent gives no notice.
        if (imported.length + failed.length > 0) tell('export', summarize(imported.length, failed.length), SUMMARY_MS)
      },
    }
  })
}

/**
 * Failures are named if there are some: 3 and 1 give "3 imported, 1 failed", 3 and 0 give "3
 * imported".
 */
export function summarize(imported: number, failed: number): string {
  return `${imported} imported${failed > 0 ? `, ${failed} failed` : ''}`
}

/** null when there are agents. */
function whyNothing(team: DiscoveredTeam | null): string | null {
  if (!team) return NO_BRIDGE
  if (team.agents.length > 0) return null
  // A repository with skills but no agents gets an explanation of its own, in which a missing
  // count is told as 0.
  if (!team.warnings.includes('skills-only-repo')) return 'No agents found in repo.'
  const skills = counted(team.skillCount ?? 0, 'skill')
  return `This repo contains ${skills} but no agents. Skills-only import is not supported in v1.`
}
