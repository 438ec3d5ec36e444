import { motion, useIsPresent } from 'motion/react'
import { type ReactNode, useId, useRef } from 'react'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import { sidePanel } from './motion.ts'
import { stillMark } from './overlay-marks.ts'
import { useOpenThing } from './page-frame.ts'
import { ScrollArea } from './scroll-area.tsx'
import { usePanelFocus } from './use-panel-focus.ts'
import './side-panel.css'

type SidePanelProps = {
  title: ReactNode
  /** Beside the title: a count, a state. */
  detail?: ReactNode
  picture?: ReactNode
  /** `Button`s before the one that closes the panel. */
  actions?: ReactNode
  onClose: () => void
  closeLabel: string
  /** These two stay where they are while the content scrolls. */
  heading?: ReactNode
  footer?: ReactNode
  children: ReactNode
}

/**
 * Details at the right edge of a page, which stays in use beside them. Goes into an `AnimatePresence`, in an element that
 * hides what overflows it.
 */
export function SidePanel(props: SidePanelProps) {
  const { title, detail, picture, actions, onClose, closeLabel, heading, footer, children } = props
  const titleId = useId()
  const panel = useRef<HTMLElement>(null)
  const isPresent = useIsPresent()
  usePanelFocus(panel)
  useOpenThing(isPresent, {
    element: () => panel.current,
    onEscape: onClose,
    // What is being written is not thrown away.
    hearsEscapeFrom: (target) => panel.current!.contains(target) && !target.matches('input, textarea'),
  })

  return (
    <motion.section
      ref={panel}
      className="kit-side-panel"
      aria-labelledby={titleId}
      tabIndex={-1}
      inert={!isPresent}
      {...sidePanel}
      {...stillMark}
    >
      <header>
        {picture}
        <h2 id={titleId} title={typeof title === 'string' ? title : undefined}>
          {title}
        </h2>
        {detail && <span className="kit-side-panel-detail">{detail}</span>}
        <div className="kit-side-panel-actions">
          {actions}
          <IconButton place="header" icon={icons.close} label={closeLabel} onClick={onClose} />
        </div>
      </header>
      {heading}
      <ScrollArea className="kit-side-panel-body">{children}</ScrollArea>
      {footer && <footer>{footer}</footer>}
    </motion.section>
  )
}
