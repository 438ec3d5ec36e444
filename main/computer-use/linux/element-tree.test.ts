import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AccessibilityBus, ElementAddress } from './accessibility-bus.ts'
import { listNodes, readElementTree } from './element-tree.ts'

/** Each element has as many children, which are the element itself again. */
function programWithin(children: number) {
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
  assert.equal(listNodes(deep.tree).length, 200)
  const wide = await programWithin(3)
  assert.equal(wide.isCut, true)
  assert.equal(listNodes(wide.tree).length, 4_999, 'with the program itself 5,000')
})
