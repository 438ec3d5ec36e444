import { type KeyboardEvent, type PointerEvent, type Ref, useEffect, useRef, useState } from 'react'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { BrowserInputEvent } from '../../window-bridge/browser.ts'
import { settle } from '../../window-bridge/result.ts'
import { buttonOf, keyEvents, nearestPagePoint, toPagePoint } from './page-input.ts'
import './live-page.css'

type LivePageProps = {
  agentId: string
  label: string
  /** The key that leads out: every other one goes to the page. */
  onLeave: () => void
  ref?: Ref<HTMLButtonElement>
}
type Press = { x: number; y: number; button: 'left' | 'middle' | 'right' }

/** What an agent's page looks like now. The user can work in it like in any other. */
export function LivePage({ agentId, label, onLeave }: LivePageProps) {
  const picture = usePagePicture(agentId)
  const surface = useRef<HTMLButtonElement>(null)
  const pressed = useRef<Press | null>(null)
  const send = (event: BrowserInputEvent) => withoutWaiting(tarvio.embeddedBrowserSendInput(agentId, event))
  const sendRef = useRef(send)
  sendRef.current = send

  /** A button that was pressed in the page must not stay down there. */
  const release = (place = pressed.current) => {
    if (pressed.current && place) {
      sendRef.current({ type: 'mouseUp', clickCount: 1, ...pressed.current, x: place.x, y: place.y })
    }
    pressed.current = null
  }
  const releaseRef = useRef(release)
  useEffect(() => () => releaseRef.current(), [])

  const hasPicture = picture !== null
  useEffect(() => {
    const element = surface.current
    if (!element || !hasPicture) return
    const scroll = (event: WheelEvent) => {
      const point = toPagePoint(element.getBoundingClientRect(), event)
      if (!point) return
      event.preventDefault()
      const [deltaX, deltaY] = [-Math.round(event.deltaX), -Math.round(event.deltaY)]
      sendRef.current({ type: 'mouseWheel', ...point, deltaX, deltaY, canScroll: true })
    }
    element.addEventListener('wheel', scroll, { passive: false })
    return () => element.removeEventListener('wheel', scroll)
  }, [hasPicture])

  if (!hasPicture) return <div className="live-page-waiting">Waiting for first frame…</div>
  const boxOf = (event: PointerEvent) => event.currentTarget.getBoundingClientRect()
  const onPointerDown = (event: PointerEvent<HTMLButtonElement>) => {
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    event.currentTarget.focus({ preventScroll: true })
    const point = toPagePoint(boxOf(event), event)
    if (!point || pressed.current) return
    pressed.current = { ...point, button: buttonOf(event.button) }
    send({ type: 'mouseDown', clickCount: 1, ...pressed.current })
  }
  const onPointerMove = (event: PointerEvent) => {
    const point = event.buttons > 0 && pressed.current && toPagePoint(boxOf(event), event)
    if (point) send({ type: 'mouseMove', ...point, button: 'left', clickCount: 0 })
  }
  const onPointerUp = (event: PointerEvent) => {
    if (pressed.current) release({ ...pressed.current, ...nearestPagePoint(boxOf(event), event) })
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
      onPointerUp={onPointerUp}
      onPointerCancel={() => release()}
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={onKey('keyDown')}
      onKeyUp={onKey('keyUp')}
    >
      <img src={picture} alt="" draggable={false} />
    </button>
  )
}

/** null until there is one. */
function usePagePicture(agentId: string): string | null {
  const [picture, setPicture] = useState<string | null>(null)
  useEffect(() => {
    let isWanted = true
    const leave = tarvio.onEmbeddedBrowserFrame(agentId, (frame) => isWanted && setPicture(frame))
    void settle(tarvio.embeddedBrowserGetFrame(agentId)).then((frame) => {
      // One that was pushed meanwhile is newer.
      if (isWanted && frame.ok && frame.value) setPicture((shown) => shown ?? frame.value)
    })
    return () => {
      isWanted = false
      leave()
    }
  }, [agentId])
  return picture
}
