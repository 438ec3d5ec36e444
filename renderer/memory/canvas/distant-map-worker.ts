/** The thread that paints a `DistantMap`. */
import type { PaintedView, PaintTask } from './distant-map.ts'
import { pictureSize } from './map-look.ts'
import { paintFromAfar } from './paint-from-afar.ts'

/**
 * One pixel is only a start: the first view brings the real size.
 */
const canvas = new OffscreenCanvas(1, 1)
const context = canvas.getContext('2d')!
let image = new ImageData(1, 1)
/**
 * Gathers the parts of all messages so far, because a task leaves out what has not changed.
 */
let drawn: Partial<PaintTask> = {}

addEventListener('message', ({ data }: MessageEvent<PaintTask>) => {
  drawn = { ...drawn, ...data }
  const { view } = data
  // The graph comes alone and gets no answer. Graph, scene and positions must all have arrived by
  // the first view, as the painting below relies on them.
  if (!view) return
  const { width, height } = pictureSize(view)
  // Setting the size clears a canvas, so it is done only on a change. The image must keep the same
  // size as the canvas.
  if (canvas.width !== width || canvas.height !== height) {
    Object.assign(canvas, { width, height })
    image = new ImageData(width, height)
  }
  paintFromAfar(image.data, { ...drawn.scene!, graph: drawn.graph! }, drawn.positions!, view)
  context.putImageData(image, 0, 0)
  const painted: PaintedView = { view, picture: canvas.transferToImageBitmap() }
  // Transferring hands the bitmap over without a copy; the page then owns it and closes it.
  postMessage(painted, { transfer: [painted.picture] })
})
