/*
 * Puts a `FlatMap` on a canvas and passes pointer and key events on to it. The instance lives in a
 * ref that the effects and handlers share, while the pointed node and the first painting come back
 * as state and decide which overlay is shown. The effect that builds the map must stay above the
 * one that shows the scene: on mount they run in this order, and the second needs the ref to be
 * filled.
 */
import { useReducedMotion } from 'motion/react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { FlatMap } from './flat-map.ts'
import { pictureSize } from './map-look.ts'
import { MapMessage } from './map-message.tsx'
import { createNodeClicks } from './node-clicks.ts'
import { type GraphCanvasProps, useScene } from './scene.ts'
import './graph-canvas.css'

const FOCUS_TRY_MS = 100
const FOCUS_TRIES = 12

/** The map in two dimensions. */
export function GraphCanvas(props: GraphCanvasProps & { focusNodeId: string | null }) {
  const { map, graph, width, height, focusNodeId } = props
  const canvas = useRef<HTMLCanvasElement>(null)
  const flatMap = useRef<FlatMap>(null)
  const [pointedNode, setPointedNode] = useState<{ title: string; x: number; y: number } | null>(null)
  const [isPainted, setPainted] = useState(false)
  const isStill = useReducedMotion()
  const scene = useScene(props)
  // Effect events call the callbacks of the latest render, so a new callback from the parent does
  // not rebuild the map.
  const click = useEffectEvent(props.onNodeClick)
  const doubleClick = useEffectEvent(props.onNodeDoubleClick)

  useEffect(() => {
    const clicks = createNodeClicks({ click: (id) => click(id), doubleClick: (id) => doubleClick(id) })
    const shown = new FlatMap(canvas.current!, {
      map,
      pressed: clicks.click,
      pointed: setPointedNode,
      painted: () => setPainted(true),
      glides: !isStill,
    })
    flatMap.current = shown
    map.arrange(2)
    return () => {
      clicks.cancel()
      shown.close()
    }
  }, [map, isStill])

  useEffect(() => flatMap.current?.show(scene, { width, height }), [scene, width, height])

  // The node may still be on its way into the picture.
  useEffect(() => {
    if (focusNodeId === null) return
    let tries = 0
    const timer = setInterval(() => {
      // A try that succeeds stops the timer at once. Otherwise the twelfth ends it, about 1.2
      // seconds after the start, and the view stays where it is.
      if (flatMap.current?.centreOn(focusNodeId) || ++tries === FOCUS_TRIES) clearInterval(timer)
    }, FOCUS_TRY_MS)
    return () => clearInterval(timer)
  }, [focusNodeId])

  return (
    <>
      <canvas
        ref={canvas}
        className="memory-canvas"
        {...pictureSize({ width, height, pixelRatio: devicePixelRatio })}
        style={{ width, height }}
        tabIndex={0}
        role="img"
        aria-label={`Map of ${graph.fileOf.length} memories. The arrow keys move it, plus and minus zoom, and Enter opens the memory in the middle.`}
        onPointerDown={({ nativeEvent }) => flatMap.current?.press(nativeEvent)}
        onPointerMove={({ nativeEvent }) => flatMap.current?.move(nativeEvent)}
        onPointerUp={() => flatMap.current?.release()}
        onPointerCancel={() => flatMap.current?.release()}
        onPointerLeave={() => setPointedNode(null)}
        onFocus={({ currentTarget }) => {
          // Focus that the browser shows, as after the Tab key, points to the middle; a press with
          // the mouse usually does not match.
          if (currentTarget.matches(':focus-visible')) flatMap.current?.pointToMiddle()
        }}
        onBlur={() => setPointedNode(null)}
        onKeyDown={(event) => {
          // Keys that the map does not take keep their usual effect, such as Tab moving on.
          if (flatMap.current?.takeKey(event.key)) event.preventDefault()
        }}
      />
      {!isPainted && <MapMessage>Loading…</MapMessage>}
      {pointedNode && (
        <div className="memory-canvas-label" style={{ translate: placeLabel(pointedNode, width) }}>
          {pointedNode.title}
        </div>
      )}
    </>
  )
}

/** Above a node, but never beyond the edges of the map. */
function placeLabel({ x, y }: { x: number; y: number }, width: number): string {
  // Percentages are of the label's own size. With a width of 800 and a label of 200 by 20, x = 50
  // gives -50 and so 0, x = 780 gives 680 and so 600, and y = 10 gives -16 and so 0.
  return `clamp(0px, ${x}px - 50%, ${width}px - 100%) max(0px, ${y}px - 100% - 6px)`
}
