/**
 * The ready-made agents and what becomes of those that the user brings in. Each visit has a store of its own: how an import
 * went is forgotten with it, and afterwards an agent is known by its name alone.
 */
import { create } from 'zustand'
import type { AgentCatalogEntry } from '../../window-bridge/agent-catalog.ts'
import { settle } from '../../window-bridge/result.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/**
 * "All" is no category of an entry but the filter's word for no restriction. The others are
 * compared letter for letter with the entry's own.
 */
export const AGENT_CATEGORIES = [
  'All',
  'Productivity',
  'Sales',
  'Marketing',
  'Engineering',
  'Operations',
  'Support',
  'Research',
] as const
export type AgentCategory = (typeof AGENT_CATEGORIES)[number]

/**
 * An import goes from `validating` either to `needs_connectors` or `error`, or on to `importing`,
 * and from there to `imported` or `error`. The last three can start over.
 */
export type AgentImportStatus =
  | { kind: 'idle' | 'validating' | 'importing' }
  | { kind: 'needs_connectors'; missing: string[] }
  | { kind: 'imported'; department: string }
  | { kind: 'error'; message: string }

type AgentRegistry = {
  entries: AgentCatalogEntry[]
  loading: boolean
  /**
   * Can be set although the request succeeded, because the registry's answer carries an error of
   * its own.
   */
  error: string | null
  /** By the entry's id. */
  importStatus: Readonly<Record<string, AgentImportStatus>>
  /** Of agents that the user has, in small letters. */
  importedNames: ReadonlySet<string>
  load(forceRefresh?: boolean): Promise<void>
  handleImport(entry: AgentCatalogEntry, allowMissingConnectors?: boolean): Promise<void>
}

type Bridge = Pick<TarvioBridge, 'listAgentRegistry' | 'listAgents' | 'validateAgentImport' | 'importAgent'>

export function createAgentRegistry(tarvio: Bridge) {
  return create<AgentRegistry>((set, get) => {
    // Builds on the state at the moment of writing, so that two imports running side by side don't
    // undo each other's status.
    const setStatus = ({ id }: AgentCatalogEntry, status: AgentImportStatus) =>
      set(({ importStatus }) => ({ importStatus: { ...importStatus, [id]: status } }))

    /** What keeps the entry from being imported; null when nothing does. */
    async function findObstacle({ config }: AgentCatalogEntry): Promise<AgentImportStatus | null> {
      const { errors, missingConnectors } = await tarvio.validateAgentImport(config)
      // Errors go first: an agent with both errors and missing connectors shows the errors, and no
      // "Import anyway" is offered.
      if (errors.length > 0) return { kind: 'error', message: errors.join(' ') }
      return missingConnectors.length > 0 ? { kind: 'needs_connectors', missing: missingConnectors } : null
    }

    async function importEntry(entry: AgentCatalogEntry, allowMissingConnectors: boolean): Promise<AgentImportStatus> {
      // With the allowance the whole check is left out, and the answer of `importAgent` decides.
      const obstacle = allowMissingConnectors ? null : await findObstacle(entry)
      if (obstacle) return obstacle
      // This step in between is written here; the final status is returned, and `handleImport`
      // writes it.
      setStatus(entry, { kind: 'importing' })
      const answer = await tarvio.importAgent(entry.config, { allowMissingConnectors })
      if (!answer.ok) return { kind: 'error', message: answer.error || 'Import failed.' }
      // A new set, not an addition to the old one: the list is worked out again only when it sees
      // another object.
      set(({ importedNames }) => ({ importedNames: new Set([...importedNames, plainName(entry.name)]) }))
      return { kind: 'imported', department: answer.department || 'General' }
    }

    return {
      entries: [],
      loading: true,
      error: null,
      importStatus: {},
      importedNames: new Set(),
      async load(forceRefresh = false) {
        // The status of each import is left as it is, so a retry doesn't forget what was brought
        // in during this visit.
        set({ loading: true, error: null })
        // Settled one by one, so that a failure of one request leaves the answer of the other
        // usable.
        const [registry, agents] = await Promise.all([
          settle(tarvio.listAgentRegistry(forceRefresh)),
          settle(tarvio.listAgents()),
        ])
        // If the user's agents can't be listed, the catalogue still appears, only with none marked
        // as existing. Blank names are dropped below, or an entry with a blank name would count as
        // imported.
        const names = agents.ok ? agents.value.map(({ name }) => plainName(name)) : []
        set({
          loading: false,
          entries: registry.ok ? registry.value.entries : [],
          error: registry.ok ? registry.value.error : registry.error,
          importedNames: new Set(names.filter(Boolean)),
        })
      },
      async handleImport(entry, allowMissingConnectors = false) {
        const { kind } = get().importStatus[entry.id] ?? {}
        // A second press during an import does nothing. This holds because `validating` is set
        // below before anything is awaited.
        if (kind === 'validating' || kind === 'importing') return
        setStatus(entry, { kind: 'validating' })
        // A call that fails ends as an `error` status; otherwise the entry would stay at
        // `validating` and the guard above would block it from then on.
        const outcome = await settle(importEntry(entry, allowMissingConnectors))
        setStatus(entry, outcome.ok ? outcome.value : { kind: 'error', message: outcome.error })
      },
    }
  })
}

type Known = Pick<AgentRegistry, 'importStatus' | 'importedNames'>

/**
 * One object for all, so that cards whose status hasn't changed aren't drawn again.
 */
const IDLE: AgentImportStatus = { kind: 'idle' }
const EXISTING: AgentImportStatus = { kind: 'imported', department: 'Existing' }

/**
 * What happened in this visit outweighs the name: when a further copy of an existing agent fails,
 * the card shows the error, not "Existing".
 */
export function statusOf({ id, name }: AgentCatalogEntry, { importStatus, importedNames }: Known): AgentImportStatus {
  return importStatus[id] ?? (importedNames.has(plainName(name)) ? EXISTING : IDLE)
}

/** Those that the user has come last. */
export function filterAgents(
  entries: readonly AgentCatalogEntry[],
  { search, category }: { search: string; category: AgentCategory },
  known: Known,
): AgentCatalogEntry[] {
  // An empty search becomes an empty text, which every string includes, so all entries pass.
  const text = plainName(search)
  const shown = entries.filter(
    ({ name, description, author, tags, category: own }) =>
      (category === 'All' || own === category) &&
      [name, description, author, ...tags].some((words) => words.toLowerCase().includes(text)),
  )
  // Goes by the name as well as the status, so an existing agent keeps its place at the end while
  // a further copy is being imported.
  const isImported = (entry: AgentCatalogEntry) =>
    known.importStatus[entry.id]?.kind === 'imported' || known.importedNames.has(plainName(entry.name))
  // Both halves keep the order of the catalogue: of a, b and c with b imported, the result is a,
  // c, b.
  return [...shown.filter((entry) => !isImported(entry)), ...shown.filter(isImported)]
}

/**
 * The form in which names are compared. Whatever is put into `importedNames` or looked up there
 * has to pass through it.
 */
function plainName(name: string): string {
  return name.trim().toLowerCase()
}
