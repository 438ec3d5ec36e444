import type { ReactNode } from 'react'
import { Button } from './button.tsx'
import { Modal } from './modal.tsx'

type ConfirmDialogProps = {
  open: boolean
  /** The question. */
  title: ReactNode
  /** What the user loses. */
  children: ReactNode
  /** The verb of what is about to happen. */
  verb: string
  onConfirm: () => void
  onCancel: () => void
  /** What is happening now, such as "Deleting…". */
  busy?: string | false
  /** A click beside the question. Left out, it does nothing. */
  onBackdropClick?: () => void
}

/** The last question before something is gone. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const { open, title, children, verb, onConfirm, onCancel, busy = false, onBackdropClick } = props
  return (
    <Modal
      open={open}
      width={400}
      backdrop="blur"
      title={title}
      onEscape={onCancel}
      onBackdropClick={onBackdropClick}
      footer={
        <>
          <Button onClick={onCancel}>Cancel</Button>
          <Button kind="destroy" busy={busy} onClick={onConfirm}>
            {verb}
          </Button>
        </>
      }
    >
      {children}
    </Modal>
  )
}
