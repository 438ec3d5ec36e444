/** Which agents of a repository the user wants, where they go, and how their import ends. */
import { create } from 'zustand'
import type {
  DiscoveredAgent,
  DiscoveredTeam,
  GitHubAccess,
  TeamImportDestination,
  TeamImportRequest,
  TeamImportResult,
} from '../../../window-bridge/github-imports.ts'
import type { MarketplaceBridge } from '../../../window-bridge/marketplace-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'

export const NO_BRIDGE = 'IPC unavailable — Tarvio bridge is not exposed in this window.'

/** These two stand among the ids of the departments. */
export const DEST_CREATE_FROM_FOLDERS = '__create_from_folders__'
export const DEST_CREATE_NAMED = '__create_named__'
/** Up to so many are all chosen at first. */
export const SMART_PRESELECT_THRESHOLD = 10
/**
 * A folder with more agents than this starts closed: five stay open, six do not.
 */
const FOLDER_DEFAULT_COLLAPSED_THRESHOLD = 5

type Department = { id: string; name: string }
type Folders = ReadonlyMap<string, DiscoveredAgent[]>

type State = {
  stage: 'select' | 'import' | 'done' | 'error'
  /** In the order in which they were chosen, which is that of the import. */
  selected: ReadonlySet<string>
  /**
   * Folder names, with the empty string for the top of the repository.
   */
  collapsed: ReadonlySet<string>
  search: string
  /** A department's id, or one of the two above. */
  destination: string
  newDepartment: string
  progress: { current: string; index: number; total: number } | null
  result: TeamImportResult | null
  error: string | null
}

type Actions = {
  toggleAgent(agentId: string): void
  setFolderSelection(folder: string, isSelected: boolean): void
  selectAll(): void
  deselectAll(): void
  toggleFolderCollapsed(folder: string): void
  runImport(): Promise<void>
  /** The picker is gone. */
  stopListening(): void
}

type Dependencies = {
  bridge: Pick<MarketplaceBridge, 'importGitHubTeam' | 'onGitHubTeamImportStatus'>
  team: DiscoveredTeam
  url: string
  access: GitHubAccess
  departments: Department[]
}

export type TeamPicker = ReturnType<typeof createTeamPicker>

/**
 * Makes a store for one discovered repository. What does not change, such as team and folders,
 * hangs on the returned hook; the state holds the user's choices and the course of the import.
 */
export function createTeamPicker({ bridge, team, url, access, departments }: Dependencies) {
  const { agents, ref } = team
  const folders = groupByFolder(agents)
  // The default covers a folder that is not in the map, which then has no ids.
  const idsOf = (list: DiscoveredAgent[] = []) => list.map(({ id }) => id)
  const large = [...folders].filter(([, members]) => members.length > FOLDER_DEFAULT_COLLAPSED_THRESHOLD)
  // runImport puts the real unsubscribe here; until then calling it does nothing.
  let stopListening = () => {}

  const usePicker = create<State & Actions>((set, get) => ({
    stage: 'select',
    selected: new Set(agents.length <= SMART_PRESELECT_THRESHOLD ? idsOf(agents) : []),
    collapsed: new Set(large.map(([folder]) => folder)),
    search: '',
    destination: departments[0]?.id ?? DEST_CREATE_FROM_FOLDERS,
    newDepartment: '',
    progress: null,
    result: null,
    error: null,

    toggleAgent: (agentId) => set({ selected: toggled(get().selected, agentId) }),
    setFolderSelection(folder, isSelected) {
      const members = new Set(idsOf(folders.get(folder)))
      const { selected } = get()
      // union appends what is not yet chosen and leaves the rest in place: 7, 2 joined with 1, 2,
      // 3 gives 7, 2, 1, 3. Both methods return a new set, which is how subscribers notice the
      // change.
      set({ selected: isSelected ? selected.union(members) : selected.difference(members) })
    },
    // Replaces the selection, so an earlier order of choice gives way to that of the team's list.
    selectAll: () => set({ selected: new Set(idsOf(agents)) }),
    deselectAll: () => set({ selected: new Set() }),
    toggleFolderCollapsed: (folder) => set({ collapsed: toggled(get().collapsed, folder) }),

    async runImport() {
      const request = buildRequest(get(), { url, ref })
      // The stage check keeps a second click from starting another import and overwriting the
      // first unsubscribe.
      if (!request || get().stage === 'import') return
      let lastError: string | null = null
      set({ stage: 'import', progress: null, result: null, error: null })
      // Subscribed before the call, or early statuses could be missed. An error status is merely
      // remembered, as the answer decides the stage.
      stopListening = bridge.onGitHubTeamImportStatus((status) => {
        if (status.phase === 'importing') {
          set({ progress: { current: status.agentName, index: status.index, total: status.total } })
        }
        if (status.phase === 'error') lastError = status.message
      })
      const answer = await settle(bridge.importGitHubTeam({ ...request, ...access }))
      stopListening()
      if (!answer.ok) {
        // Used only if no error status came. A blank error gives the bare text without a colon.
        const reason = answer.error.trim() ? `Import failed: ${answer.error}` : 'Import failed'
        return set({ stage: 'error', error: lastError ?? reason })
      }
      const result = answer.value
      if (!result) return set({ stage: 'error', error: NO_BRIDGE })
      // A reported error fails the import only if no agent is accounted for. With one imported and
      // one failed the stage is done, and both lists are shown.
      if (lastError && result.imported.length + result.failed.length === 0) {
        return set({ stage: 'error', error: lastError })
      }
      set({ stage: 'done', result })
    },
    // The arrow reads the variable when called, so it reaches the latest subscription. It can run
    // after runImport has unsubscribed, so the bridge's function must bear a second call.
    stopListening: () => stopListening(),
  }))
  return Object.assign(usePicker, { team, url, folders, departments })
}

/** The top of the repository first. */
export function groupByFolder(agents: DiscoveredAgent[]): Folders {
  const folders = Map.groupBy(agents, ({ folder }) => folder || '')
  // The empty string sorts before any other. Keys of a map are unique, so the comparison needs no
  // case for equal ones.
  return new Map([...folders].sort(([one], [other]) => (one < other ? -1 : 1)))
}

export function folderLabel(folder: string): string {
  return folder || '(repo root)'
}

/** null while there is nothing to import, or nowhere to put it. */
export function buildRequest(
  { selected, destination, newDepartment }: Pick<State, 'selected' | 'destination' | 'newDepartment'>,
  { url, ref }: { url: string; ref: string },
): TeamImportRequest | null {
  const place = destinationOf(destination, newDepartment.trim())
  if (selected.size === 0 || !place) return null
  return { url, ref, selectedAgentIds: [...selected], destination: place }
}

export function matchingAgents(agents: DiscoveredAgent[], search: string): DiscoveredAgent[] {
  const wanted = search.trim().toLowerCase()
  // Name and description are joined, so a search may run across both; an empty one matches every
  // agent.
  return agents.filter(({ name, description }) => `${name} ${description ?? ''}`.toLowerCase().includes(wanted))
}

function destinationOf(value: string, name: string): TeamImportDestination | null {
  if (value === DEST_CREATE_FROM_FOLDERS) return { kind: 'create-from-folders' }
  // buildRequest has trimmed the name, so one made of spaces is empty here and no request comes of
  // it.
  if (value === DEST_CREATE_NAMED) return name ? { kind: 'create-named', name } : null
  return { kind: 'existing-department', departmentId: value }
}

/** Each name once: the import looks for it in divisions first, and nearly all of them have a "General". */
export function readDepartments(sections: unknown, isShown: (id: string) => boolean): Department[] {
  const names = new Set<string>()
  // Sections arrive unchecked: anything but an array counts as empty, and a null entry is skipped
  // further down.
  const list: Partial<Department>[] = Array.isArray(sections) ? sections : []
  return list.flatMap((section) => {
    const { id, name } = section ?? {}
    if (typeof id !== 'string' || typeof name !== 'string' || names.has(name) || !isShown(id)) return []
    // Claimed after all the checks, so a hidden section does not keep out a visible one of the
    // same name. Of two visible ones the first stays.
    names.add(name)
    return [{ id, name }]
  })
}

function toggled(ids: ReadonlySet<string>, id: string): ReadonlySet<string> {
  const next = new Set(ids)
  // delete tells whether the id was there. If not, it goes in at the end, so an agent toggled off
  // and on moves to the last place.
  if (!next.delete(id)) next.add(id)
  return next
}
