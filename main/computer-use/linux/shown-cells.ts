/**
 * Finds the cells of a table that can be seen. There may be millions of others, and a program that is asked for all of them stands
 * still meanwhile.
 */
import type { ElementBox } from '../desktop/elements.ts'
import type { AccessibilityBus, ElementAddress } from './accessibility-bus.ts'

const MAX_CELLS = 500
/** Lower than a row. */
const PROBE_STEP = 12
const INSIDE = 3

type Child = { element: ElementAddress; at: number }
type Place = { row: number; column: number }

/** With the headers of their columns. */
export async function listShownCells(bus: AccessibilityBus, table: ElementAddress, box: ElementBox): Promise<Child[]> {
  const [x, y, width, height] = box
  const heights = Array.from(
    { length: Math.ceil((height - INSIDE) / PROBE_STEP) },
    (_, step) => INSIDE + step * PROBE_STEP,
  )
  const first = await findCell(
    bus,
    table,
    heights.map((below) => [x + INSIDE, y + below]),
  )
  const last = await findCell(
    bus,
    table,
    heights.map((above) => [x + width - INSIDE, y + height - above]),
  )
  if (!first || !last) return []
  const columns = range(first.column, last.column)
  const cells = range(first.row, last.row).flatMap((row) => columns.map((column) => ({ row, column })))
  const [headers, shown] = await Promise.all([
    Promise.all(columns.map((column) => bus.findColumnHeader(table, column))),
    Promise.all(cells.slice(0, MAX_CELLS).map((cell) => bus.findCell(table, cell))),
  ])
  return [...headers, ...shown].filter((child) => child !== undefined)
}

/** The first one that lies at one of these points. */
async function findCell(bus: AccessibilityBus, table: ElementAddress, points: number[][]): Promise<Place | undefined> {
  for (const [x, y] of points) {
    const element = await bus.findAtPoint(table, x!, y!)
    if (element) return bus.findPlace(table, element)
  }
  return undefined
}

function range(one: number, other: number): number[] {
  const first = Math.min(one, other)
  return Array.from({ length: Math.abs(one - other) + 1 }, (_, more) => first + more)
}
