/*
 * Runs readElementTree against invented buses, without a desktop. One set of tests has an element
 * that contains itself, to reach the limits on depth and number; the other has a text whose
 * paragraphs must be found through listChildren.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AccessibilityBus, ElementAddress } from './accessibility-bus.ts'
import { listNodes, readElementTree } from './element-tree.ts'

/** Each element has as many children, which are the element itself again. */
function programWithin(children: number) {
  // A method missing here would throw inside readBranch, whose failures are swallowed, so the
  // element would silently vanish from the tree.
  const bus: Partial<AccessibilityBus> = {
    isOfGtk4: async () => false,
    wake: async () => {},
    listChildren: async (element: ElementAddress) => Array(children).fill(element),
    readStates: async () => new Set(['showing', 'enabled'] as const),
    readRole: async () => 'push button',
    readLabel: async () => 'Again',
    readIdentifier: async () => '',
    readBox: async () => [1, 2, 3, 4],
  }
  return readElementTree(bus as AccessibilityBus, { program: ':1', path: '/' })
}

test('a window that contains itself is read to an end', async () => {
  const deep = await programWithin(1)
  // The program is depth 0 and no node itself; its descendants at depths 1 to 200 make 200 nodes.
  assert.equal(listNodes(deep.tree).length, 200)
  // Levels of 3, 9, 27 and so on reach the limit on elements long before the one on depth, with
  // branches still waiting, hence isCut.
  const wide = await programWithin(3)
  assert.equal(wide.isCut, true)
  assert.equal(listNodes(wide.tree).length, 4_999, 'with the program itself 5,000')
})

test('the text of an office program is read, which makes its paragraphs only when they are asked for', async () => {
  const children: Record<string, string[]> = { '/': ['/text'], '/text': ['/paragraph'] }
  const bus: Partial<AccessibilityBus> = {
    isOfGtk4: async () => false,
    wake: async () => {},
    findAtPoint: async () => undefined,
    listChildren: async ({ program, path }) => (children[path] ?? []).map((child) => ({ program, path: child })),
    readStates: async () => new Set(['showing', 'enabled', 'editable', 'manages-descendants'] as const),
    readRole: async ({ path }) => (path === '/text' ? 'document text' : 'paragraph'),
    readLabel: async () => 'Letter',
    readIdentifier: async () => '',
    readBox: async () => [1, 2, 300, 400],
    readValue: async ({ path }) => (path === '/text' ? '' : 'Dear Ada,'),
  }
  const { tree } = await readElementTree(bus as AccessibilityBus, { program: ':1', path: '/' })
  // The empty value of the text is left out of its node, hence undefined. The paragraph's is kept
  // because it is editable and differs from its name, "Letter".
  assert.deepEqual(
    listNodes(tree).map(({ value }) => value),
    [undefined, 'Dear Ada,'],
  )
})
