/*
 * Reads the geometry of the connected displays through RandR and reports when it changes. If RandR
 * fails or lists no display in use, the root window's size stands in as a single display.
 */
import type { DisplayGeometry } from '../desktop/desktop.ts'
import { displayGeometry } from '../desktop/displays.ts'
import type { X11Connection } from './x11-connection.ts'

/**
 * A mask for either bit: rotation 8 gives 8 & 10 = 8 and counts as turned, while 4 gives 0 and
 * doesn't.
 */
const TURNED = 2 | 8
const DISPLAY_CHANGES = 1

type Crtc = { x: number; y: number; width: number; height: number; rotation: number; output: number[] }

/** The main one first. */
export async function readDisplays(x11: X11Connection): Promise<DisplayGeometry[]> {
  const displays = await readEach(x11).catch(() => []) // some X servers know only of one large screen
  if (displays.length) return displays
  const { width, height } = await x11.ask<{ width: number; height: number }>((answer) =>
    x11.client.GetGeometry(x11.root, answer),
  )
  return [displayGeometry({ bounds: { x: 0, y: 0, width, height } })]
}

export async function onDisplayChange(x11: X11Connection, run: () => void): Promise<void> {
  const randr = await x11.extension('randr').catch(() => null)
  randr?.SelectInput(x11.root, DISPLAY_CHANGES)
  // Events of other kinds arrive here too, hence the comparison. Without RandR there is no
  // firstEvent to match, so run is never called.
  x11.client.on('event', ({ type }: { type: number }) => {
    if (type === randr?.firstEvent) run()
  })
}

async function readEach(x11: X11Connection): Promise<DisplayGeometry[]> {
  const { root } = x11
  const randr = await x11.extension('randr')
  const [{ crtcs, config_timestamp }, main] = await Promise.all([
    x11.ask<{ crtcs: number[]; config_timestamp: number }>((answer) => randr.GetScreenResourcesCurrent(root, answer)),
    x11.ask<number>((answer) => randr.GetOutputPrimary(root, answer)),
  ])
  // One failed answer rejects the whole list, and readDisplays then falls back to the root window.
  const all = await Promise.all(
    crtcs.map((id) => x11.ask<Crtc>((answer) => randr.GetCrtcInfo(id, config_timestamp, answer))),
  )
  // The ids are attached before filtering, while each index still matches crtcs. The sort is
  // stable, so without a main output the server's order remains.
  return all
    .map((crtc, index) => ({ ...crtc, id: crtcs[index]! }))
    .filter(({ width, output }) => width && output.length)
    .toSorted((one, other) => Number(other.output.includes(main)) - Number(one.output.includes(main)))
    .map(({ id, rotation, ...bounds }) => displayGeometry({ id, bounds, isTurned: (rotation & TURNED) !== 0 }))
}
