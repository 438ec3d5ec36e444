import { type ReactNode, useId } from 'react'
import { DialogFrame, type DialogProps } from './dialog-frame.tsx'
import { IconButton } from './icon-button.tsx'
import * as icons from './icons.ts'
import { ScrollArea } from './scroll-area.tsx'
import './modal.css'

type ModalProps = DialogProps & {
  /** A mark before the title. */
  icon?: ReactNode
  title: ReactNode
  /** Shows an × in the head. */
  onClose?: () => void
  /** A line below the title. */
  subtitle?: ReactNode
  /** Buttons, from the left to the one that completes the dialog. */
  footer?: ReactNode
  /** An agent asks for something: the head is amber. */
  tone?: 'plain' | 'permission'
}

export function Modal(props: ModalProps) {
  const { icon, title, subtitle, footer, tone = 'plain', width = 440, onClose, children, ...rest } = props
  const titleId = useId()
  return (
    <DialogFrame kind="modal" titleId={titleId} width={width} {...rest}>
      <header className="kit-modal-head" data-tone={tone}>
        {icon}
        <div>
          <h2 id={titleId}>{title}</h2>
          {subtitle && <p>{subtitle}</p>}
        </div>
        {onClose && <IconButton place="header" icon={icons.close} label="Close" onClick={onClose} />}
      </header>
      <ScrollArea className="kit-modal-body">{children}</ScrollArea>
      {footer && <footer className="kit-modal-footer">{footer}</footer>}
    </DialogFrame>
  )
}
