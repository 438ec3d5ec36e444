/**
 * What the memory page shows and does. Each visit has a store of its own: all is forgotten when the user leaves, and replies
 * that come later change nothing.
 */
import { create } from 'zustand'
import type { MemoryEntry, MemoryLintReport, MemoryScope, ScopeInstance } from '../../window-bridge/memory.ts'
import type { MemoryBridge } from '../../window-bridge/memory-bridge.ts'
import { settle } from '../../window-bridge/result.ts'
import { answerOf } from '../state/session/bridge-answer.ts'
import type { ColorMode } from './graph/colors.ts'
import { nodeId } from './graph/force-graph.ts'
import { type LoadedGraph, memoryAt } from './graph/graph-work.ts'
import type { Dimensions } from './graph/placement.ts'
import { ALL_SCOPES, type GraphScope } from './graph/scopes.ts'
import { LiveMap, type StartGraphThread } from './live-map.ts'
import { type LongText, splitLongText } from './long-text.ts'

/** A pause in typing or dragging, after which the map follows. */
const PAUSE_MS = 150

export type SelectedNode =
  { kind: 'real'; detail: MemoryEntry; displayTitle: string } | { kind: 'ghost'; title: string; referenceCount: number }

const startState = {
  graph: null as LoadedGraph | null,
  loadError: null as string | null,

  searchQuery: '',
  debouncedQuery: '',
  /** The node whose surroundings stand out. */
  neighborhoodFilter: null as string | null,
  visibleScopes: new Set(ALL_SCOPES) as ReadonlySet<GraphScope>,
  degreeThreshold: 0,
  debouncedDegree: 0,
  qualityFloor: 0,
  mode: 2 as Dimensions,
  colorMode: 'community' as ColorMode,
  legendOpen: false,
  /** The node that the map is asked to bring into the middle. */
  focusNodeId: null as string | null,

  selectedNode: null as SelectedNode | null,
  /** The text in the editor; null while the page is read. */
  editDraft: null as string | null,
  editSaving: false,
  /** Others have changed the page, and the user is asked whether to save over that. */
  editRefused: false,
  frontierBusy: false,

  showStaging: false,
  synthLoading: false,
  /** How many links the last synthesis made. */
  synthResult: null as number | null,

  lintOpen: false,
  lintData: null as MemoryLintReport | null,
  lintLoading: false,
  lintError: null as string | null,
}

/**
 * `map` is not among the starting values because it is made by `open`; until then it is null and
 * the actions skip it.
 */
type State = typeof startState & { map: LiveMap | null }
type Actions = {
  /** Answers the function that leaves the page. */
  open(): () => void
  search(text: string): void
  setDegreeThreshold(degree: number): void
  toggleScope(scope: GraphScope): void
  handleNodeClick(id: string): Promise<void>
  handleNodeDoubleClick(id: string): void
  closeNode(): void
  toggleLintPanel(): void
  runLintFetch(): Promise<void>
  /** These two show what the lint panel has found. */
  focusKey(key: string): void
  focusGhost(title: string): void
  startEditing(): void
  cancelEditing(): void
  /** Over what others have written since, only when the user says so. */
  handleSaveEdit(overOthers?: boolean): Promise<void>
  handleCreateFrontier(title: string, scope?: MemoryScope): Promise<void>
  setStaging(isShown: boolean): Promise<void>
  handleSynthesize(): Promise<void>
}

type Dependencies = {
  bridge: Pick<
    MemoryBridge,
    | 'memoryGraph'
    | 'memoryGraphNode'
    | 'memoryLint'
    | 'memoryCreateFrontier'
    | 'memoryUpdate'
    | 'memoryStagingList'
    | 'memorySynthesizeCrossRefs'
    | 'onMemoryImported'
  >
  startGraphThread: StartGraphThread
}

export type MemoryPageStore = ReturnType<typeof createMemoryPage>

export function createMemoryPage({ bridge, startGraphThread }: Dependencies) {
  // The variables below are kept out of the state since nothing draws them: changing them must not
  // wake subscribers. They live as long as the store, that is, one visit.
  return create<State & Actions>((setState, get) => {
    /** Changed texts of pages that the user went away from, by the pages' ids. */
    const drafts = new Map<string, LongText & { basis: string }>()
    /** What stands in the page after the text in the editor. */
    let restOfPage = ''
    /** What the page said when the user began to write. */
    let basis = ''
    let clicks = 0
    let loads = 0
    let newestLoad = 0
    let stagingRequests = 0
    let searchPause: ReturnType<typeof setTimeout> | undefined
    let degreePause: ReturnType<typeof setTimeout> | undefined

    // Loads are numbered because replies may overtake each other. If load 2 answers first,
    // `newestLoad` is 2 and the reply to load 1 is dropped, even if it is an error. If load 1
    // answers first it is used, and load 2 replaces it later.
    async function refreshGraph() {
      const load = ++loads
      const reply = await settle(bridge.memoryGraph())
      if (load < newestLoad) return // what came meanwhile is newer
      newestLoad = load
      // An earlier `loadError` is not cleared here but when the map announces the graph, as only
      // then is there something to show.
      if (reply.ok) get().map?.load(reply.value)
      else setState({ loadError: reply.error })
    }

    // Every change of the selection by the user goes through here. The editor holds only the
    // beginning of a long page, so the rest is added before comparing; an unchanged text leaves no
    // draft. The old state has to be read before `setState` empties the editor.
    function select(selectedNode: SelectedNode | null) {
      const { selectedNode: before, editDraft } = get()
      // A click beside the panel must not cost the user a text.
      if (before?.kind === 'real' && editDraft !== null && editDraft + restOfPage !== before.detail.value) {
        drafts.set(idOf(before.detail), { beginning: editDraft, rest: restOfPage, basis })
      }
      setState({ selectedNode, editDraft: null, editRefused: false })
    }

    /** The node that was selected before a request; a reply must not take the user away from where they are by now. */
    function rememberPlace() {
      const { selectedNode } = get()
      const clicksBefore = clicks
      // Null counts as still there, so an answer may open the panel again after it was closed. A
      // click on any node does not: it raises `clicks`, even if the same page is selected again.
      return () => clicks === clicksBefore && [selectedNode, null].includes(get().selectedNode)
    }

    function setDegreeAtOnce(degree: number) {
      // Without this, a pause begun by the slider could end later and put its older value back
      // into `debouncedDegree`.
      clearTimeout(degreePause)
      setState({ degreeThreshold: degree, debouncedDegree: degree })
    }

    function centreOn(id: string) {
      // The id is set in a later turn, after null, so that asking for the same node twice is a
      // change both times. Set directly, the second request would leave the state as it was.
      setState({ focusNodeId: null })
      setTimeout(() => setState({ focusNodeId: id }))
    }

    return {
      ...startState,
      map: null,

      // The map must be in the state before the graph is asked for, since `refreshGraph` hands its
      // reply to `get().map`. Leaving ends the import listener as well as the graph thread.
      open() {
        const map = new LiveMap(startGraphThread, {
          graph: (graph) => setState({ graph, loadError: null }),
          failure: (loadError) => setState({ loadError }),
        })
        setState({ map })
        void refreshGraph()
        const unsubscribe = bridge.onMemoryImported(() => void refreshGraph())
        return () => {
          unsubscribe()
          map.end()
        }
      },

      search(searchQuery) {
        setState({ searchQuery })
        clearTimeout(searchPause)
        // With "a" typed at 0 ms and "at" at 100 ms, the first timer is cancelled and
        // `debouncedQuery` becomes "at" at 250 ms, without ever being "a".
        searchPause = setTimeout(() => setState({ debouncedQuery: searchQuery }), PAUSE_MS)
      },
      setDegreeThreshold(degreeThreshold) {
        setState({ degreeThreshold })
        clearTimeout(degreePause)
        degreePause = setTimeout(() => setState({ debouncedDegree: degreeThreshold }), PAUSE_MS)
      },
      toggleScope(scope) {
        // Takes the scope out if it is in and adds it if not. The result is a new set, so
        // subscribers that compare by identity see the change.
        setState({ visibleScopes: get().visibleScopes.symmetricDifference(new Set([scope])) })
      },

      async handleNodeClick(id) {
        const { graph } = get()
        if (!graph) return
        // Counted before the node is looked up, so a click on a missing page also outdates replies
        // that are still on their way.
        const click = ++clicks
        setState({ lintOpen: false })
        const node = graph.nodes.id.indexOf(id)
        const memory = memoryAt(graph, node)
        if (!memory) {
          // A missing page's id is its title. An id that is neither a node nor named by a link
          // leaves the selection alone.
          const referenceCount = graph.references.get(id)
          if (referenceCount) select({ kind: 'ghost', title: id, referenceCount })
          return
        }
        // Puts an unsaved text away before the request and empties the panel until the answer is
        // there.
        select(null)
        const title = graph.nodes.title[node]!
        const detail = await answerOf(bridge.memoryGraphNode(memory))
        // Undefined means there was no answer, and the panel stays empty. Null is an answer: the
        // page is gone, and it is shown as a missing one with no references.
        if (detail === undefined || click !== clicks) return
        select(detail ? { kind: 'real', detail, displayTitle: title } : { kind: 'ghost', title, referenceCount: 0 })
      },
      handleNodeDoubleClick(id) {
        setState({ neighborhoodFilter: get().neighborhoodFilter === id ? null : id })
      },
      closeNode: () => select(null),

      toggleLintPanel() {
        const lintOpen = !get().lintOpen
        setState({ lintOpen })
        if (!lintOpen) return
        select(null)
        const { lintData, lintLoading, lintError } = get()
        // A scan starts by itself only the first time. After a failure the error stays until the
        // user refreshes, or each opening would try again.
        if (!lintData && !lintLoading && lintError === null) void get().runLintFetch()
      },
      async runLintFetch() {
        setState({ lintLoading: true, lintError: null })
        const reply = await settle(bridge.memoryLint())
        // Only one of the two fields is written, so a failed scan keeps the findings of the one
        // before.
        setState({ lintLoading: false, ...(reply.ok ? { lintData: reply.value } : { lintError: reply.error }) })
      },
      focusKey(key) {
        const id = nodeId({ scope: 'user', scopeId: 'user' }, key)
        // A report can be older or newer than the graph; a key without a node does nothing.
        if (!get().graph?.nodes.id.includes(id)) return
        void get().handleNodeClick(id)
        centreOn(id)
      },
      focusGhost(title) {
        void get().handleNodeClick(title)
        centreOn(title)
      },

      startEditing() {
        const { selectedNode } = get()
        if (selectedNode?.kind !== 'real') return
        const { detail } = selectedNode
        // A draft brings the basis from when it was begun, not the page as just read, so that a
        // change by others in between is still noticed on saving.
        const draft = drafts.get(idOf(detail)) ?? { ...splitLongText(detail.value), basis: detail.value }
        restOfPage = draft.rest
        basis = draft.basis
        setState({ editDraft: draft.beginning })
      },
      cancelEditing() {
        const { selectedNode } = get()
        if (selectedNode?.kind === 'real') drafts.delete(idOf(selectedNode.detail))
        setState({ editDraft: null })
      },
      async handleSaveEdit(overOthers = false) {
        // Everything the save needs is copied before the first wait: the user may open another
        // page meanwhile, and `restOfPage` and `basis` then belong to that one.
        const { selectedNode: saved, editDraft: draft, editSaving } = get()
        if (editSaving || draft === null || saved?.kind !== 'real') return
        setState({ editSaving: true, editRefused: false })
        const isStillThere = rememberPlace()
        const { scope, scopeId, key, tags } = saved.detail
        const memory = { scope, scopeId, key }
        const value = draft + restOfPage
        const expected = basis
        const write = async () => {
          // A page that no longer exists gives null and is not compared, so saving writes it
          // again.
          const current = overOthers ? null : await bridge.memoryGraphNode(memory)
          if (current && current.value !== expected) {
            // Whoever leaves the editor then sees what it says now.
            const selectedNode = { ...saved, detail: current }
            const { editDraft } = get()
            // If the panel was closed meanwhile, `editDraft` is null and the refused text is put
            // back; if the user typed on, the longer text stays. The undefined answer keeps the
            // code below from touching drafts or basis.
            if (isStillThere()) setState({ selectedNode, editDraft: editDraft ?? draft, editRefused: true })
            return undefined
          }
          await bridge.memoryUpdate({ ...memory, value, ...(tags && { tags }) })
          return bridge.memoryGraphNode(memory)
        }
        const read = await answerOf(write())
        const left = drafts.get(idOf(memory))
        // Concerns a user who left the page during the save. A draft equal to what was saved is
        // done with. If they had typed on, say "new and more" after saving "new", the draft stays
        // with "new" as its basis, so the next save does not take their own text for a change by
        // others.
        if (read !== undefined && left?.beginning === draft) drafts.delete(idOf(memory))
        else if (read !== undefined && left) drafts.set(idOf(memory), { ...left, basis: read?.value ?? value })
        if (read !== undefined && isStillThere()) {
          // Whoever has written on meanwhile goes on with that.
          const { editDraft } = get()
          const detail = read ?? saved.detail
          // Moved only while this page is still the selected one, since the variable belongs to
          // whatever the editor holds.
          basis = detail.value
          setState({
            selectedNode: { kind: 'real', detail, displayTitle: saved.displayTitle },
            editDraft: editDraft === draft ? null : editDraft,
          })
        }
        setState({ editSaving: false })
      },

      async handleCreateFrontier(title, scope = 'user') {
        if (get().frontierBusy) return
        setState({ frontierBusy: true })
        const isStillThere = rememberPlace()
        const page = await answerOf(bridge.memoryCreateFrontier({ title, scope }))
        if (page) {
          const { entry, created: _isNew, ...memory } = page
          // Adds the page to the graph at hand instead of loading everything again. A time of 0 or
          // none is replaced by now.
          get().map?.addPage({ ...memory, title, updatedAt: entry.updatedAt || Date.now() })
          setDegreeAtOnce(0) // or the filter would hide the new node
          const detail = (await answerOf(bridge.memoryGraphNode(memory))) ?? null
          // If the new page can't be read, null closes the panel rather than offering the title
          // again.
          if (isStillThere()) select(detail && { kind: 'real', detail, displayTitle: title })
        }
        setState({ frontierBusy: false })
      },

      async setStaging(showStaging) {
        const request = ++stagingRequests
        setState({ showStaging })
        // Switching off, like a failed request, gives an empty list, which takes the candidates
        // from the map.
        const staged = (showStaging && (await answerOf(bridge.memoryStagingList()))) || []
        // Switched on and off quickly, the second request sends its empty list at once, and the
        // late answer to the first is dropped because 1 is no longer 2.
        if (request !== stagingRequests) return
        get().map?.stage(staged.map(({ id, key, updatedAt }) => ({ id, key, updatedAt })))
      },

      async handleSynthesize() {
        if (get().synthLoading) return
        setState({ synthLoading: true })
        const report = await answerOf(bridge.memorySynthesizeCrossRefs())
        // A failure counts as no links made, so neither the graph nor the degree filter changes.
        const synthResult = report?.totalCreated ?? 0
        if (report) await refreshGraph()
        if (synthResult > 0) setDegreeAtOnce(1)
        setState({ synthLoading: false, synthResult })
      },
    }
  })
}

function idOf({ scope, scopeId, key }: ScopeInstance & { key: string }): string {
  // The same form as the ids of graph nodes, such as "user:user:home", so a draft is found whether
  // the page was read, saved or clicked.
  return nodeId({ scope, scopeId }, key)
}
