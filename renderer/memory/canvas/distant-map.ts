/**
 * The flat map from so far away that most of its nodes are dots. A thread paints it, and until its picture is there the page
 * moves the last one: so the map follows the hand at every frame, however many nodes there are.
 */
import type { View } from './map-look.ts'
import type { PaintedScene, Scene } from './scene.ts'

/** What is left out is as it was. Without a view there is nothing to paint yet. */
export type PaintTask = {
  view?: View
  graph?: PaintedScene['graph']
  scene?: Omit<PaintedScene, 'graph'>
  positions?: Float32Array
}
export type PaintedView = { view: View; picture: ImageBitmap }

type Drawn = { scene: Scene; positions: Float32Array; view: View }

export class DistantMap {
  readonly #painted: () => void
  #thread: Worker | undefined
  #isPainting = false
  #sentGraph: Scene['graph'] | null = null
  #asked: Drawn | null = null
  #last: PaintedView | null = null

  /** `painted` is called when there is a better picture. */
  constructor(painted: () => void) {
    this.#painted = painted
  }

  /** False while there is nothing to show yet. */
  paint(canvas: CanvasRenderingContext2D, scene: Scene, positions: Float32Array, view: View): boolean {
    if (this.#last) {
      const { view: before, picture } = this.#last
      const scale = view.k / before.k
      const left = view.x - before.x * scale
      const top = view.y - before.y * scale
      canvas.drawImage(picture, left, top, before.width * scale, before.height * scale)
    }
    this.#ask({ scene, positions, view })
    return this.#last !== null
  }

  close(): void {
    this.#thread?.terminate()
    this.#last?.picture.close()
  }

  /** One picture at a time: the next one is of where the map has got to by then. */
  #ask(wanted: Drawn) {
    const { scene, positions, view } = wanted
    if (scene.graph !== this.#sentGraph) return this.#sendGraph(scene.graph)
    const asked = this.#asked
    const isNewView = Object.entries(view).some(([part, value]) => value !== asked?.view[part as keyof View])
    const task: PaintTask = { view }
    if (scene !== asked?.scene) task.scene = partsThatShow(scene)
    if (positions !== asked?.positions) task.positions = positions
    if (this.#isPainting || !(isNewView || task.scene || task.positions)) return
    this.#thread!.postMessage(task)
    this.#isPainting = true
    this.#asked = wanted
  }

  /** It is most of what the thread needs and takes long to copy, so it goes alone and the rest at the next frame. */
  #sendGraph(graph: Scene['graph']) {
    const { nodes, links } = graph
    const task: PaintTask = { graph: { nodes: { community: nodes.community }, links } }
    this.#thread ??= this.#start()
    this.#thread.postMessage(task)
    this.#sentGraph = graph
    this.#painted()
  }

  #start(): Worker {
    const thread = new Worker(new URL('./distant-map-worker.ts', import.meta.url), { type: 'module' })
    thread.onmessage = ({ data }: MessageEvent<PaintedView>) => {
      this.#last?.picture.close()
      this.#last = data
      this.#isPainting = false
      this.#painted()
    }
    return thread
  }
}

function partsThatShow({ visible, focus, colors, radii, colorsLinks }: Scene): PaintTask['scene'] {
  return { visible, focus, colors, radii, colorsLinks }
}
