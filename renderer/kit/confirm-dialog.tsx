import type { ReactNode } from 'react'
import { Button } from './button.tsx'
import { Modal } from './modal.tsx'

type ConfirmDialogProps = {
  open: boolean
  /** The question. */
  title: string
  /** What the user loses. */
  children: ReactNode
  /** The verb of what is about to happen. */
  verb: string
  onConfirm: () => void
  onCancel: () => void
}

/** The last question before something is gone. */
export function ConfirmDialog({ open, title, children, verb, onConfirm, onCancel }: ConfirmDialogProps) {
  return (
    <Modal
      open={open}
      width={400}
      backdrop="blur"
      title={title}
      onEscape={onCancel}
      footer={
        <>
          <Button onClick={onCancel}>Cancel</Button>
          <Button kind="destroy" onClick={onConfirm}>
            {verb}
          </Button>
        </>
      }
    >
      {children}
    </Modal>
  )
}
