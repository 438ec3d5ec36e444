/*
 * Checks the rules of the board that can be worked out without a browser. One test turns drops
 * into intents and compares the order of workers or the kind of intent; the other feeds sizes,
 * zooms and rectangles to the pan and zoom functions. Both use plain values, so no component is
 * rendered.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type DragPayload, type DropTarget, resolveDragIntent, withHiddenWorkers } from './drag/drag-intent.ts'
import { fitToScreen, placeAtFirst, wayIntoSight, zoomAt } from './pan-zoom.ts'

const worker = (agentId: string): DragPayload => ({ agentId, source: 'worker-list', sourceDeptId: 'd' })
const before = (insertIndex: number): DropTarget => ({ kind: 'worker-slot', deptId: 'd', insertIndex })
const end: DropTarget = { kind: 'worker-list-end', deptId: 'd' }

/**
 * Each row is dropped on the list a, b, c. The target's index is counted with the dragged worker
 * still in the list, so a before 2 lands ahead of c and gives bac. Null stands for a drop that
 * leaves the order as it was, such as a before 1.
 */
const drops: [agent: string, target: DropTarget, order: string | null][] = [
  ['a', before(2), 'bac'],
  ['c', before(0), 'cab'],
  ['a', end, 'bca'],
  ['a', before(1), null],
  ['b', before(1), null],
  ['c', end, null],
]
test('a worker goes where it is dropped among the others', () => {
  for (const [agent, target, order] of drops) {
    const intent = resolveDragIntent(worker(agent), target, ['a', 'b', 'c'])
    assert.equal(intent.kind === 'reorder-worker' ? intent.agentIds.join('') : null, order, agent)
  }
  assert.equal(resolveDragIntent(worker('a'), { ...end, deptId: 'other' }, []).kind, 'move-worker')
  const chief: DragPayload = { agentId: 'x', source: 'manager-seat', sourceScope: 'division', sourceScopeId: 'm' }
  assert.equal(resolveDragIntent(chief, end, []).kind, 'demote-manager-to-worker')
  // The hidden worker keeps its place, here the second, while the visible ones fill the other
  // places in their new order.
  assert.deepEqual(withHiddenWorkers(['a', 'gone', 'b', 'c'], ['c', 'a', 'b']), ['c', 'gone', 'a', 'b'])
})

test('the chart stays under the pointer, and fits its viewport once that has a size', () => {
  const first = { zoom: 1, pan: { x: 0, y: 0 } }
  const { zoom, pan } = zoomAt(first, 1.1, { x: 100, y: 100 })
  // The point under the pointer must not move: 100 - 100 × 1.1 = -10 on both axes.
  assert.deepEqual([zoom, Math.round(pan.x), Math.round(pan.y)], [1.1, -10, -10])
  assert.equal(zoomAt({ ...first, zoom: 2.3 }, 1.25, pan).zoom, 2.5)
  const tiny = { ...first, zoom: 0.08 }
  assert.equal(zoomAt(tiny, 0.8, pan), tiny)
  assert.equal(fitToScreen({ width: 1000, height: 0 }, { width: 1780, height: 900 }), null)
  const fitted = fitToScreen({ width: 1000, height: 600 }, { width: 1780, height: 900 })!
  // A margin of 20 on both sides leaves 960 of the width, and 960 / 1780 = 0.5393. The height left
  // over is halved: (600 - 900 × 0.5393) / 2 = 57.3.
  assert.deepEqual([fitted.zoom.toFixed(4), fitted.pan.x, fitted.pan.y.toFixed(1)], ['0.5393', 20, '57.3'])
  const room = { width: 840, height: 560 }
  const large = placeAtFirst(room, { width: 2600, height: 4000 })!
  assert.deepEqual([large.zoom.toFixed(2), large.pan], ['0.47', { x: 20, y: 20 }])
  assert.equal(placeAtFirst({ ...room, width: 480 }, room)!.zoom, 0.45)
  const viewport = { left: 0, right: 1000, top: 0, bottom: 600 }
  const card = (left: number, top: number) => ({ left, right: left + 100, top, bottom: top + 40 })
  assert.deepEqual(wayIntoSight(card(300, 300), viewport), { x: 0, y: 0 })
  // The card ends up 48 inside the edges it was beyond: -500 + 548 = 48 on the left, and 940 - 388
  // = 552 at the bottom.
  assert.deepEqual(wayIntoSight(card(-500, 900), viewport), { x: 548, y: -388 })
})
