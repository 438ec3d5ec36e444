import type { DisplayGeometry } from '../desktop/desktop.ts'
import type { X11Connection } from './x11-connection.ts'

const TURNED = 2 | 8

type Crtc = { x: number; y: number; width: number; height: number; rotation: number; output: number[] }

/** The main one first. */
export async function readDisplays(x11: X11Connection): Promise<DisplayGeometry[]> {
  const { client, root } = x11
  const randr = await x11.extension('randr')
  const [{ crtcs, config_timestamp }, main] = await Promise.all([
    x11.ask<{ crtcs: number[]; config_timestamp: number }>((answer) => randr.GetScreenResourcesCurrent(root, answer)),
    x11.ask<number>((answer) => randr.GetOutputPrimary(root, answer)),
  ])
  const all = await Promise.all(
    crtcs.map((id) => x11.ask<Crtc>((answer) => randr.GetCrtcInfo(id, config_timestamp, answer))),
  )
  const lit = all.flatMap((crtc, index) => (crtc.width && crtc.output.length ? [{ ...crtc, id: crtcs[index]! }] : []))
  lit.sort((one, other) => Number(other.output.includes(main)) - Number(one.output.includes(main)))
  const displays = lit.map(({ id, x, y, width, height, rotation }) => ({
    id: String(id),
    originX: x,
    originY: y,
    width,
    height,
    ...((rotation & TURNED) !== 0 && { isTurned: true }),
  }))
  if (displays.length) return displays
  const { width, height } = await x11.ask<{ width: number; height: number }>((answer) =>
    client.GetGeometry(root, answer),
  )
  return [{ id: null, originX: 0, originY: 0, width, height }]
}
