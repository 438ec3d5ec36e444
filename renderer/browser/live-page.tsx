import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { BrowserInputEvent } from '../../window-bridge/browser.ts'
import { followPage } from './follow-page.ts'
import { buttonOf, keyEvents, nearestPagePoint, toPagePoint } from './page-input.ts'
import './live-page.css'

type LivePageProps = {
  agentId: string
  label: string
  /** The key that leads out: every other one goes to the page. */
  onLeave: () => void
}
type Press = { x: number; y: number; button: 'left' | 'middle' | 'right' }

/**
 * What an agent's page looks like now. The user can work in it like in any other. After a change of agent, the last picture
 * stays until the next one comes, and takes no input: it would reach another page than the user sees.
 */
export function LivePage({ agentId, label, onLeave }: LivePageProps) {
  const [shown, setShown] = useState<{ agentId: string; picture: string } | null>(null)
  useEffect(() => followPage(agentId, null, (picture) => setShown({ agentId, picture })), [agentId])
  const isLive = shown?.agentId === agentId
  const surface = useRef<HTMLButtonElement>(null)
  /** The button that is down in the page, and where the pointer was last. */
  const pressed = useRef<Press | null>(null)

  useEffect(() => {
    const element = surface.current
    if (!element || !isLive) return
    const send = (event: BrowserInputEvent) => withoutWaiting(tarvio.embeddedBrowserSendInput(agentId, event))
    const scroll = (event: WheelEvent) => {
      const point = toPagePoint(element.getBoundingClientRect(), event)
      if (!point) return
      event.preventDefault()
      const [deltaX, deltaY] = [-Math.round(event.deltaX), -Math.round(event.deltaY)]
      send({ type: 'mouseWheel', ...point, deltaX, deltaY, canScroll: true })
    }
    // React listens passively, and could not keep the panel from scrolling.
    element.addEventListener('wheel', scroll, { passive: false })
    return () => {
      element.removeEventListener('wheel', scroll)
      if (pressed.current) send({ type: 'mouseUp', clickCount: 1, ...pressed.current })
      pressed.current = null
    }
  }, [agentId, isLive])

  if (!shown) return <div className="live-page-waiting">Waiting for first frame…</div>
  const send = (event: BrowserInputEvent) => {
    if (isLive) withoutWaiting(tarvio.embeddedBrowserSendInput(agentId, event))
  }
  const boxOf = (event: PointerEvent) => event.currentTarget.getBoundingClientRect()
  const onPointerDown = (event: PointerEvent<HTMLButtonElement>) => {
    event.currentTarget.setPointerCapture(event.pointerId)
    const point = toPagePoint(boxOf(event), event)
    if (!point || pressed.current || !isLive) return
    pressed.current = { ...point, button: buttonOf(event.button) }
    send({ type: 'mouseDown', clickCount: 1, ...pressed.current })
  }
  const onPointerMove = (event: PointerEvent) => {
    if (!pressed.current) return
    Object.assign(pressed.current, nearestPagePoint(boxOf(event), event))
    const point = toPagePoint(boxOf(event), event)
    if (point) send({ type: 'mouseMove', ...point, button: 'left', clickCount: 0 })
  }
  /** A button that was pressed in the page must not stay down there, wherever it is let go of. */
  const onPointerEnd = (event: PointerEvent) => {
    if (!pressed.current) return
    if (event.type === 'pointerup') Object.assign(pressed.current, nearestPagePoint(boxOf(event), event))
    send({ type: 'mouseUp', clickCount: 1, ...pressed.current })
    pressed.current = null
  }
  const onKey = (type: 'keyDown' | 'keyUp') => (event: KeyboardEvent) => {
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'F6') return type === 'keyDown' && onLeave()
    for (const input of keyEvents(type, event)) send(input)
  }
  return (
    <button
      ref={surface}
      type="button"
      className="live-page"
      aria-label={label}
      aria-description="Your keys go to the page. F6 leads to its address."
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerEnd}
      onPointerCancel={onPointerEnd}
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={onKey('keyDown')}
      onKeyUp={onKey('keyUp')}
    >
      <img src={shown.picture} alt="" draggable={false} />
    </button>
  )
}
