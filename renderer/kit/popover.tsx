import { AnimatePresence, motion, useIsPresent } from 'motion/react'
import {
  type AriaRole,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { beyondReach } from './beyond-screen.ts'
import { holdFocus, keepTabInside, returnFocus, takeFocus } from './focus.ts'
import * as appearances from './motion.ts'
import { floatingMarks } from './overlay-marks.ts'
import { OpenedFromContext, useOpenThing, usePageFrame } from './page-frame.ts'
import { type Place, placePopUp } from './place-pop-up.ts'
import { usePopoverLayer } from './popover-layer.tsx'
import { ScrollArea } from './scroll-area.tsx'
import { watchPlace } from './watch-place.ts'
import './popover.css'

export type PopoverProps = {
  open: boolean
  onClose: () => void
  /** What opened it and gets the focus back. `usePopUp` gives both sides their properties. */
  trigger: RefObject<HTMLElement | null>
  place: Place
  /** What it stands beside, where that is not the trigger itself. */
  beside?: RefObject<HTMLElement | null> | undefined
  /** Pixels; left out, the pop-up is as wide as its content. */
  width?: number | undefined
  maxHeight?: number | undefined
  /** These keep their place while the content scrolls between them. */
  heading?: ReactNode
  footer?: ReactNode
  label: string
  /** For what belongs to a drawing that can be zoomed. */
  getScale?: (() => number) | undefined
  /** For what opens and closes as it is pointed at. */
  onPointerEnter?: () => void
  onPointerLeave?: () => void
  children: ReactNode
}

type KindProps = { role?: AriaRole; onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void }

/**
 * A pop-up beside its trigger. It follows the trigger, closes by a press outside and by Escape, and takes the
 * keyboard focus only from a button that opened it: a text field keeps it, whether the user types there or pressed a
 * button beside it.
 */
export function Popover(props: PopoverProps & KindProps) {
  const { open } = props
  const [wasOpened, setWasOpened] = useState(open)
  if (open && !wasOpened) setWasOpened(true)
  return wasOpened ? <OpenedPopover {...props} /> : null // a page may have a thousand that nobody opens
}

function OpenedPopover(props: PopoverProps & KindProps) {
  const { open, onClose, trigger, children } = props
  const layer = usePopoverLayer()
  const { openThings } = usePageFrame()
  const frame = useRef<HTMLDivElement>(null)
  const thing = useOpenThing(open, {
    element: () => frame.current,
    trigger: () => trigger.current,
    onPressOutside: onClose,
    onEscape: onClose,
  })
  const isShown = open && layer !== null

  useEffect(() => {
    if (!isShown) return
    const openedBy = trigger.current
    const opened = frame.current
    const placesForFocus = openThings.waysBack(openedBy)
    const isField = openedBy instanceof HTMLTextAreaElement
    if (!isField && openedBy?.contains(document.activeElement)) takeFocus(opened, openedBy.matches(':focus-visible'))
    const letGo = opened && holdFocus(opened)
    return () => {
      letGo?.()
      returnFocus(opened, placesForFocus)
    }
  }, [isShown, trigger, openThings])
  useScrolledAway(isShown, trigger, onClose)

  if (!layer) return null
  return createPortal(
    <AnimatePresence>
      {open && (
        <PopoverFrame key="frame" {...props} frame={frame}>
          <OpenedFromContext value={thing}>{children}</OpenedFromContext>
        </PopoverFrame>
      )}
    </AnimatePresence>,
    layer,
  )
}

/** Whoever scrolls on has left what opened the pop-up, and nothing would tell any more what it belongs to. */
function useScrolledAway(isShown: boolean, trigger: RefObject<HTMLElement | null>, leave: () => void) {
  const left = useEffectEvent(leave)
  useEffect(() => {
    if (!isShown || !trigger.current) return
    let wasInView = false
    const view = new IntersectionObserver((entries) => {
      const { isIntersecting, target } = entries.at(-1)!
      if (wasInView && !isIntersecting && target.isConnected) left()
      wasInView = isIntersecting
    })
    view.observe(trigger.current)
    return () => view.disconnect()
  }, [isShown, trigger])
}

function PopoverFrame(props: PopoverProps & KindProps & { frame: RefObject<HTMLDivElement | null> }) {
  const { frame, trigger, beside = trigger, place, width, maxHeight, heading, footer, label, children } = props
  const { role = 'dialog', onKeyDown = keepTabInside, onPointerEnter, onPointerLeave, getScale } = props
  const content = useRef<HTMLDivElement>(null)
  const isPresent = useIsPresent()
  useEachFrame(frame, beside, () => {
    if (!frame.current || !content.current || !beside.current?.isConnected) return
    const { style, offsetWidth, offsetHeight } = frame.current
    const scale = getScale?.() ?? 1 // its lengths are counted in its own pixels
    style.zoom = `${scale}`
    const scrolledAway = content.current.scrollHeight - content.current.clientHeight
    const highest = maxHeight ?? innerHeight
    const unseen = beyondReach()
    const { x, y, width: besideWidth, height: besideHeight } = beside.current.getBoundingClientRect()
    const position = placePopUp(
      maxHeight ? { room: maxHeight, ...place } : place,
      new DOMRect(x - unseen.left, y - unseen.top, besideWidth, besideHeight),
      {
        width: (width ?? offsetWidth) * scale,
        height: Math.min((offsetHeight + scrolledAway) * scale, highest),
      },
      { width: innerWidth - unseen.left - unseen.right, height: innerHeight - unseen.top },
      widestFlyout(content.current),
    )
    style.left = `${(unseen.left + position.left) / scale}px`
    style.top = 'top' in position ? `${(unseen.top + position.top) / scale}px` : ''
    style.bottom = 'bottom' in position ? `${position.bottom / scale}px` : ''
    style.maxHeight = `${Math.min(position.maxHeight, highest) / scale}px`
    if (position.width) style.width = `${position.width}px`
  })

  return (
    <motion.div
      ref={frame}
      className="kit-popover"
      data-side={place.side}
      style={{ width }}
      // While it fades away, nothing in it can be pressed or keep the focus.
      inert={!isPresent}
      role={role}
      aria-label={label}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onPointerEnter={onPointerEnter}
      onPointerLeave={onPointerLeave}
      {...appearances.popUp[place.side]}
      {...floatingMarks}
    >
      {heading && (
        <div className="kit-popover-heading" data-text={typeof heading === 'string'}>
          {heading}
        </div>
      )}
      <ScrollArea ref={content} className="kit-popover-content">
        {children}
      </ScrollArea>
      {footer && <div className="kit-popover-footer">{footer}</div>}
    </motion.div>
  )
}

function widestFlyout(menu: Element): number {
  const rows = [...menu.querySelectorAll<HTMLElement>('[data-flyout-width]')]
  return Math.max(0, ...rows.map(({ dataset }) => Number(dataset.flyoutWidth)))
}

/**
 * From before the first drawing on, since the trigger may move with the card that holds it, and as long as something
 * moves. It then rests until the trigger, the pop-up or the window changes its place or size.
 */
function useEachFrame(frame: RefObject<HTMLElement | null>, trigger: RefObject<HTMLElement | null>, work: () => void) {
  const latestWork = useEffectEvent(work)
  useLayoutEffect(() => {
    let request = 0
    let seen = ''
    let unwatch: (() => void) | undefined
    const run = () => {
      latestWork()
      const places = JSON.stringify([frame, trigger].map(({ current }) => current?.getBoundingClientRect()))
      if (places === seen) {
        request = 0
        if (trigger.current) unwatch ??= watchPlace(trigger.current, wake)
        return
      }
      seen = places
      unwatch?.()
      unwatch = undefined
      request = requestAnimationFrame(run)
    }
    const wake = () => {
      request ||= requestAnimationFrame(run)
    }
    run()
    const sizes = new ResizeObserver(wake)
    sizes.observe(frame.current!)
    addEventListener('resize', wake)
    return () => {
      cancelAnimationFrame(request)
      unwatch?.()
      sizes.disconnect()
      removeEventListener('resize', wake)
    }
  }, [frame, trigger])
}
