import { AnimatePresence, motion, useIsPresent } from 'motion/react'
import { type FormEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { holdFocus, keepTabInside, returnFocus, takeFocus } from './focus.ts'
import { type Level, levels } from './levels.ts'
import { backdrop as backdropFade, dialog, drawer } from './motion.ts'
import type { OpenThing } from './open-things.ts'
import { floatingMarks } from './overlay-marks.ts'
import { OpenedFromContext, useOpenThing, usePageFrame } from './page-frame.ts'
import { PopoverLayerProvider } from './popover-layer.tsx'
import './dialog-frame.css'

export type DialogProps = {
  /** A page may also draw the dialog only while it is open; it then leaves without a fade. */
  open?: boolean
  /** A click beside the dialog. Left out, it does nothing, nor while something is written in a modal: it would be lost. */
  onBackdropClick?: (() => void) | undefined
  /** Left out, the dialog answers to no key, and Escape goes to what lies below. */
  onEscape?: (() => void) | undefined
  backdrop?: 'clear' | 'blur' | 'dim' | 'dark'
  /** One that comes by itself, such as an agent's question, must not take the focus from what the user writes. */
  takesFocus?: boolean
  level?: Level
  /** The accessible name, where the title changes with what the dialog shows. */
  label?: string
  /** Pixels; less where the window is small. */
  width?: number
  children: ReactNode
}

type FrameProps = DialogProps & { kind: 'modal' | 'drawer'; titleId: string }

/** What a modal and a drawer have in common: they lie over the whole window and keep the focus. */
export function DialogFrame({ open = true, ...props }: FrameProps) {
  const { dialogs } = usePageFrame()
  const card = useRef<HTMLDivElement>(null)
  const element = () => card.current?.parentElement ?? null // with the backdrop, or a menu below would close
  const thing = useOpenThing(open, { element, onEscape: props.onEscape })
  if (!dialogs) return null
  return createPortal(
    <AnimatePresence>{open && <OpenDialog key="dialog" {...props} card={card} thing={thing} />}</AnimatePresence>,
    dialogs,
  )
}

function OpenDialog(props: FrameProps & { card: RefObject<HTMLDivElement | null>; thing: OpenThing }) {
  const { kind, titleId, card, thing, onBackdropClick, backdrop = 'clear', takesFocus = true, children } = props
  const { level = 'dialog', width, label } = props
  const isPresent = useIsPresent()
  const written = useRef(new Set<EventTarget>())
  const { openThings } = usePageFrame()
  const [focusedBefore] = useState(() => openThings.waysBack(document.activeElement))
  useEffect(() => {
    const opened = card.current
    if (!isPresent) return
    Object.assign(thing, { focusedBefore })
    if (takesFocus && !opened?.contains(document.activeElement)) takeFocus(opened, false)
    const letGo = opened && holdFocus(opened)
    return () => {
      letGo?.()
      returnFocus(opened, focusedBefore)
    }
  }, [isPresent, takesFocus, card, thing, focusedBefore])

  return (
    <div className="kit-dialog" inert={!isPresent} data-kind={kind} style={{ zIndex: levels[level] }}>
      <motion.div
        className="kit-dialog-backdrop"
        data-look={backdrop}
        onMouseDown={(event) => event.preventDefault()} // or the field would lose the focus
        onClick={() => (kind === 'drawer' || written.current.size === 0) && onBackdropClick?.()}
        {...backdropFade}
      />
      <PopoverLayerProvider>
        <motion.div
          ref={card}
          className="kit-dialog-card"
          style={{ width }}
          role={takesFocus ? 'dialog' : 'alertdialog'}
          aria-modal={takesFocus}
          aria-label={label}
          aria-labelledby={label ? undefined : titleId}
          tabIndex={-1}
          onInput={({ target }: FormEvent) => {
            if (!isForWriting(target) || !target.value.trim()) written.current.delete(target)
            else written.current.add(target)
          }}
          onKeyDown={takesFocus ? keepTabInside : undefined} // or whoever looked in could not go back to writing
          {...(kind === 'modal' ? dialog : drawer)}
          {...floatingMarks}
        >
          <OpenedFromContext value={thing}>{children}</OpenedFromContext>
        </motion.div>
      </PopoverLayerProvider>
    </div>
  )
}

/** What is only searched for is no loss. */
function isForWriting(field: EventTarget): field is HTMLInputElement | HTMLTextAreaElement {
  return field instanceof Element && field.matches('textarea, input:not([type=checkbox], [type=radio], .kit-search *)')
}
