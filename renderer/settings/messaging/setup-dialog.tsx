import { type ReactNode, useState } from 'react'
import { settle } from '../../../window-bridge/result.ts'
import { Button, Modal } from '../../kit/index.ts'
import './messaging.css'

type SetupDialogProps = {
  title: string
  subtitle?: string
  width: number
  /** Left out, the dialog stays until what it does has ended. */
  onClose?: (() => void) | undefined
  footer: ReactNode
  children: ReactNode
}

/** The frame of all dialogs that connect a messaging service. */
export function SetupDialog({ onClose, children, ...rest }: SetupDialogProps) {
  return (
    <Modal backdrop="blur" onBackdropClick={onClose} onEscape={onClose} {...rest}>
      <div className="messaging-setup">{children}</div>
    </Modal>
  )
}

type ConnectButtonsProps = { busy: boolean; disabled: boolean; onCancel: () => void; onConnect: () => void }

export function ConnectButtons({ busy, disabled, onCancel, onConnect }: ConnectButtonsProps) {
  return (
    <>
      <Button disabled={busy} onClick={onCancel}>
        Cancel
      </Button>
      <Button kind="primary" busy={busy && 'Connecting…'} disabled={disabled} onClick={onConnect}>
        Connect
      </Button>
    </>
  )
}

/** Runs the steps of a setup. When one fails, the dialog says why and stays open with what was typed. */
export function useSetupSteps(onDone: () => void) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const run = async (steps: () => Promise<unknown>) => {
    setBusy(true)
    setError(null)
    const outcome = await settle(steps())
    setBusy(false)
    if (outcome.ok) onDone()
    else setError(outcome.error)
  }
  return { busy, error, run }
}
