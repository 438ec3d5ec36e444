/*
 * Keeps a `SpaceMap` in a div and hands it each new scene and size. One effect builds and closes
 * it, a second feeds it. The instance is held in state, not in a ref, so that setting it renders
 * again and starts the second effect. An error while building is kept as well and thrown by the
 * next render, for an error boundary above.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { createNodeClicks } from './node-clicks.ts'
import { type GraphCanvasProps, useScene } from './scene.ts'
import { SpaceMap } from './space-map.ts'
import './graph-canvas.css'

/** The map in three dimensions. Fails where the system has no WebGL. */
export function GraphCanvas3D(props: GraphCanvasProps) {
  const { map, graph, width, height } = props
  const container = useRef<HTMLDivElement>(null)
  const [spaceMap, setSpaceMap] = useState<SpaceMap | null>(null)
  const [failure, setFailure] = useState<unknown>(null)
  const scene = useScene(props)
  const click = useEffectEvent(props.onNodeClick)
  const doubleClick = useEffectEvent(props.onNodeDoubleClick)

  useEffect(() => {
    const clicks = createNodeClicks({ click: (id) => click(id), doubleClick: (id) => doubleClick(id) })
    let shown: SpaceMap
    try {
      shown = new SpaceMap(container.current!, { map, pressed: clicks.click })
    } catch (error) {
      console.warn('[memory]', error)
      return setFailure(new Error('this system has no WebGL'))
    }
    setSpaceMap(shown)
    map.arrange(3)
    return () => {
      // A first click may still wait for its second, and would otherwise be reported after the map
      // is closed.
      clicks.cancel()
      shown.close()
    }
  }, [map])
  useEffect(() => spaceMap?.show(scene, { width, height }), [spaceMap, scene, width, height])

  if (failure) throw failure
  return (
    <div
      ref={container}
      className="memory-canvas"
      role="img"
      aria-label={`Map of ${graph.fileOf.length} memories in three dimensions`}
    />
  )
}
