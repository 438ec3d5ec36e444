/*
 * Tests the store of the memory page without a browser, against a bridge that keeps texts in a
 * `Map` and real graph work in the same thread. Each test opens a page of its own, clicks nodes
 * and edits through the store's actions, and then compares the stored texts with the state. Saves
 * can be held back or made to fail through `writing.may`, which lets a test act between a request
 * and its answer. The tests are about what must survive: drafts, the ends of long texts, changes
 * by others and the places of nodes.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import type { MemoryEntry, MemoryGraphTable } from '../../window-bridge/memory.ts'
import { type GraphNews, GraphWork } from './graph/graph-work.ts'
import { createMemoryPage } from './memory-page.ts'

const LINKS = [
  ['home', 'Project Atlas'],
  ['work', 'Project Atlas'],
  ['home', 'work'],
] as const
/**
 * Edges point into the nodes followed by `others`, so 0 is "home", 1 is "work" and 2 is the
 * missing page. The links above become the sources [0, 1, 0] and the targets [2, 2, 1], and only
 * the last is resolved.
 */
const TABLE: MemoryGraphTable = {
  files: [{ scope: 'user', scopeId: 'user' }],
  nodes: {
    file: [0, 0],
    key: ['home', 'work'],
    title: ['home', 'work'],
    updatedAt: [1, 1],
    degree: [1, 1],
    qualityScore: [1, 1],
  },
  others: ['Project Atlas'],
  edges: {
    source: LINKS.map(([source]) => ['home', 'work'].indexOf(source)),
    target: LINKS.map(([, target]) => ['home', 'work', 'Project Atlas'].indexOf(target)),
    resolved: [0, 0, 1],
    weight: [1, 1, 1],
  },
}

const PACKED = gzipSync(JSON.stringify(TABLE)).toString('base64')

/** The page with the memories "home" and "work", which both link to the missing "Project Atlas". */
async function openPage(t: TestContext) {
  const stored = new Map(['home', 'work'].map((key) => [key, `Text of ${key}`]))
  const entry = (key: string) =>
    ({ scope: 'user', scopeId: 'user', key, value: stored.get(key), tags: null }) as MemoryEntry
  /** Holds back the replies to writing until the test lets them go. */
  const writing = { may: Promise.resolve() }
  const page = createMemoryPage({
    startGraphThread: (hear: (news: GraphNews) => void) => {
      const work = new GraphWork(hear, () => performance.now())
      // The task is cloned, as it would be on its way to a worker, so the graph work can't share
      // objects with the page.
      return { send: (task) => void work.take(structuredClone(task)), end: () => {} }
    },
    bridge: {
      memoryGraph: async () => PACKED,
      memoryGraphNode: async ({ key }) => (stored.has(key) ? entry(key) : null),
      memoryUpdate: async ({ key, value }) => {
        await writing.may
        stored.set(key, value)
        return entry(key)
      },
      memoryCreateFrontier: async ({ title, scope = 'user' }) => {
        await writing.may
        const key = title.toLowerCase().replace(' ', '-')
        stored.set(key, `# ${title}`)
        return { scope, scopeId: 'user', key, created: true, entry: entry(key) }
      },
      memoryLint: () => assert.fail('not asked for'),
      memoryStagingList: async () => [],
      memorySynthesizeCrossRefs: () => assert.fail('not asked for'),
      onMemoryImported: () => () => {},
    },
  })
  // `open` runs at once; what it returns is run when the test has ended.
  t.after(page.getState().open())
  // Looks at the condition first and then after each change of the store. What changes without
  // touching the store, such as moving nodes, does not wake it.
  const until = (condition: () => unknown) =>
    new Promise<void>((resolve) => {
      if (condition()) return resolve()
      const unsubscribe = page.subscribe(() => {
        if (!condition()) return
        unsubscribe()
        resolve()
      })
    })
  await until(() => page.getState().graph)
  const shownTitle = () => {
    const { selectedNode } = page.getState()
    return selectedNode?.kind === 'real' ? selectedNode.displayTitle : selectedNode?.title
  }
  const mapAtRest = async () => {
    const map = page.getState().map!
    // `placed` is there as soon as the store has a graph, because the map sets it before it
    // announces the graph.
    while (!map.placed!.resting) await new Promise((resolve) => map.watch(() => resolve(null)))
    return map
  }
  // `act` is the state as it was on opening. Its actions read the present state and stay usable,
  // but its data grows old, so tests read data through `page.getState()`.
  return { page, act: page.getState(), stored, writing, until, shownTitle, mapAtRest }
}

// Covers three ways of a draft: kept on leaving the page, gone after a save, and gone after
// cancelling. Once it is dropped, the editor starts from the saved text again.
test('a text that was begun comes back after a click beside the panel, until it is saved or dropped', async (t) => {
  const { page, act, stored } = await openPage(t)
  const draft = () => page.getState().editDraft
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  page.setState({ editDraft: 'A long new text' })
  await act.handleNodeClick('user:user:work')
  assert.equal(draft(), null)
  act.startEditing()
  assert.equal(draft(), 'Text of work')

  await act.handleNodeClick('user:user:home')
  act.startEditing()
  assert.equal(draft(), 'A long new text')
  await act.handleSaveEdit()
  assert.deepEqual([stored.get('home'), draft()], ['A long new text', null])
  act.startEditing()
  page.setState({ editDraft: 'dropped' })
  act.cancelEditing()
  act.startEditing()
  assert.equal(draft(), 'A long new text')
})

test('of a text that is too long to be edited, the end stays as it was', async (t) => {
  const { page, act, stored } = await openPage(t)
  // That is 500,000 characters, of which the editor gets the first 50,000, cut after a line end.
  // The text is stored before the click, since the click is what reads it.
  stored.set('home', 'line\n'.repeat(100_000))
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  const beginning = page.getState().editDraft!
  assert.ok(beginning.length < 100_000)
  const rest = 'line\n'.repeat(100_000).slice(beginning.length)
  page.setState({ editDraft: 'short' })
  const saved = act.handleSaveEdit()
  // Typed after the save has taken its text, so the first save must write "short" and the second
  // the longer text. The second also shows that the first moved the basis along; otherwise it
  // would be refused as a change by others.
  page.setState({ editDraft: 'short and new' })
  await saved
  assert.equal(stored.get('home'), `short${rest}`)
  await act.handleSaveEdit()
  assert.equal(stored.get('home'), `short and new${rest}`)
})

test('a save that ends late takes nobody away from another page, nor what they write there', async (t) => {
  const { page, act, stored, writing, shownTitle } = await openPage(t)
  const answer = Promise.withResolvers<void>()
  writing.may = answer.promise
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  page.setState({ editDraft: 'new' })
  // Not awaited: the save now hangs at `writing.may` while the user goes on to another page.
  const saved = act.handleSaveEdit()
  await act.handleNodeClick('user:user:work')
  act.startEditing()
  page.setState({ editDraft: 'typed meanwhile' })
  answer.resolve()
  await saved
  assert.deepEqual([stored.get('home'), shownTitle(), page.getState().editDraft], ['new', 'work', 'typed meanwhile'])
})

test('what an agent has written to a page meanwhile is not replaced until the user says so', async (t) => {
  const { page, act, stored } = await openPage(t)
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  page.setState({ editDraft: 'mine' })
  // Written behind the page's back while "mine" is open. The draft keeps the basis "Text of home"
  // through the two clicks, so the save notices the difference although the page was read again in
  // between.
  stored.set('home', 'by an agent')
  await act.handleNodeClick('user:user:work')
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  const saved = act.handleSaveEdit()
  act.closeNode() // does not wait for the answer
  await saved
  assert.deepEqual([stored.get('home'), page.getState().editDraft], ['by an agent', 'mine'])
  assert.equal(page.getState().editRefused, true)
  // Refusing has left the basis as it was, so only the explicit `true` gets past the comparison.
  await act.handleSaveEdit(true)
  assert.partialDeepStrictEqual(page.getState(), { editDraft: null, editRefused: false })
  assert.equal(stored.get('home'), 'mine')
})

test('what is typed while a save is under way stays in the editor', async (t) => {
  const { page, act } = await openPage(t)
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  page.setState({ editDraft: 'new' })
  // The save has taken "new" by the time this returns. The text differs from that when the answer
  // comes, so the editor stays open.
  const saved = act.handleSaveEdit()
  page.setState({ editDraft: 'new and more' })
  await saved
  assert.equal(page.getState().editDraft, 'new and more')
})

test('when the store refuses, the text stays in the editor and the missing page is offered again', async (t) => {
  const { page, act, writing, shownTitle } = await openPage(t)
  t.mock.method(console, 'warn', () => {})
  writing.may = Promise.reject(new Error('disk full'))
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  page.setState({ editDraft: 'new' })
  await act.handleSaveEdit()
  assert.partialDeepStrictEqual(page.getState(), { editDraft: 'new', editSaving: false })
  // Selecting the missing page also puts the unsaved "new" away as a draft of "home", which the
  // last lines take out again.
  await act.handleNodeClick('Project Atlas')
  await act.handleCreateFrontier('Project Atlas')
  assert.deepEqual([shownTitle(), page.getState().frontierBusy], ['Project Atlas', false])
  await act.handleNodeClick('user:user:home')
  act.startEditing()
  assert.equal(page.getState().editDraft, 'new')
})

test('a missing page that is created takes over the links that named it, and its place', async (t) => {
  const { page, act, until, shownTitle, mapAtRest } = await openPage(t)
  const map = await mapAtRest()
  const { positions } = map.placed!
  await act.handleNodeClick('Project Atlas')
  assert.deepEqual(page.getState().selectedNode, { kind: 'ghost', title: 'Project Atlas', referenceCount: 2 })
  await act.handleCreateFrontier('Project Atlas')
  assert.equal(shownTitle(), 'Project Atlas')
  // The new graph comes from the graph work, not with the answer to the creation, so it has to be
  // waited for. No references left means that no link names a missing page any more.
  await until(() => page.getState().graph!.nodes.id.length === 3 && page.getState().graph!.references.size === 0)
  const { nodes, links } = page.getState().graph!
  assert.deepEqual([nodes.id[2], nodes.degree[2]], ['user:user:project-atlas', 2])
  assert.deepEqual([...links.resolved], [1, 1, 1])
  // The created page takes index 2, which the missing title had, so the whole array of coordinates
  // must be equal.
  assert.deepEqual(map.placed!.positions, positions)
})

test('a page that is created while the graph comes again is on the new one, too', async (t) => {
  const { page, act, until } = await openPage(t)
  const { graph, map } = page.getState()
  const graphs = new Set([graph])
  map!.load(PACKED)
  await act.handleCreateFrontier('Project Atlas')
  // Collects each graph the store has shown: the first, the one loaded again and the one with the
  // page added. `PACKED` never has that page, so it can only come from the `add` task.
  await until(() => graphs.add(page.getState().graph).size === 3)
  assert.ok(page.getState().graph!.nodes.id.includes('user:user:project-atlas'))
})

test('nodes keep their places when the graph comes again', async (t) => {
  const { page, act, until, mapAtRest } = await openPage(t)
  const map = await mapAtRest()
  const before = map.placed!
  await act.setStaging(true)
  // Even an empty list of staged candidates makes a new graph object, which is how the test knows
  // that the work was done.
  await until(() => page.getState().graph !== before.graph)
  assert.deepEqual(map.placed!.positions, before.positions)
})
