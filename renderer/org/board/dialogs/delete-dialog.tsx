import { type ReactNode, useState } from 'react'
import { Button, Modal, Note, useRequest } from '../../../kit/index.ts'
import type { ChartOutcome } from '../../department-store.ts'
import './board-dialogs.css'

type DeleteDialogProps = {
  name: string
  /** A unit that the template names. */
  canonical?: string | false
  /** Why it can't be deleted. */
  refusal?: string | false
  /** What else happens, line by line. */
  effects: ReactNode[]
  fallbackError: string
  onConfirm: (options?: { force: true }) => Promise<ChartOutcome>
  /** Offered after a failure, with what it does. */
  force?: ReactNode
  onClose: () => void
}

/** Shows what goes with a unit before it is deleted. */
export function DeleteDialog(props: DeleteDialogProps) {
  const { name, canonical, refusal, effects, fallbackError, onConfirm, force, onClose } = props
  const { busy, error, run } = useRequest(fallbackError)
  const [hasFailed, setHasFailed] = useState(false)
  if (error && !hasFailed) setHasFailed(true)
  const mayForce = force !== undefined && hasFailed
  const confirm = () => run(() => onConfirm(mayForce ? { force: true } : undefined), onClose)
  return (
    <Modal
      width={380}
      backdrop="dim"
      title={`Delete ${name}?`}
      onClose={onClose}
      onEscape={onClose}
      onBackdropClick={onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            kind="destroy"
            disabled={Boolean(refusal)}
            busy={busy && (mayForce ? 'Forcing…' : 'Deleting…')}
            onClick={() => void confirm()}
          >
            {mayForce ? 'Force delete' : 'Delete'}
          </Button>
        </>
      }
    >
      <div className="board-delete">
        {canonical && <Note tone="caution">{canonical}</Note>}
        {refusal ? (
          <Note tone="warn">{refusal}</Note>
        ) : (
          <>
            <p>This will:</p>
            <ul>
              {effects.map((effect, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the list is always the same.
                <li key={index}>{effect}</li>
              ))}
            </ul>
          </>
        )}
        {error && <Note tone="warn">{error}</Note>}
        {mayForce && <p>{force}</p>}
      </div>
    </Modal>
  )
}
