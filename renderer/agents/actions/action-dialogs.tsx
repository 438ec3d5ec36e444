/*
 * Shows the dialogs for moving, deleting and exporting an agent, which can stay mounted because
 * each renders nothing until the shared actions store names its subject. The buttons elsewhere
 * only write that subject to the store; the dialogs read it, start the action and show that it is
 * under way. Closing one means setting its subject back to null.
 */
import { Button, ConfirmDialog, Modal, OneLine } from '../../kit/index.ts'
import { useDepartmentStore } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { ExportDialog } from './export-dialog.tsx'

export function ActionDialogs() {
  return (
    <>
      <MoveDialog />
      <DeleteDialog />
      <ExportDialog />
    </>
  )
}

function MoveDialog() {
  const { useActions } = useAgentsPage()
  const agent = useActions(({ moving }) => moving)
  // With no agent this compares null with undefined, which is false, so nothing counts as busy.
  const isMoving = useActions(({ movingAgent }) => movingAgent === agent?.id)
  const { orgs, activeOrgId } = useDepartmentStore()
  const { askWhereTo, moveAgentToOrg } = useActions.getState()
  // Comes after the hooks, which React needs to run in the same order at each render.
  if (!agent) return null
  const close = () => askWhereTo(null)
  // The org that is open now is no destination.
  const others = orgs.filter(({ id }) => id !== activeOrgId)
  return (
    <Modal
      width={400}
      backdrop="blur"
      title={<OneLine>Move {agent.name} to…</OneLine>}
      onBackdropClick={close}
      onEscape={close}
      footer={<Button onClick={close}>Cancel</Button>}
    >
      <div className="move-agent">
        <p>
          {agent.name} will land in the destination org's General division. It keeps its memory and history, and leaves
          the channels of this org.
        </p>
        {others.length === 0 && <p>No other orgs available. Create a new org first.</p>}
        {others.map((org) => (
          <Button key={org.id} disabled={isMoving} onClick={() => void moveAgentToOrg(agent, org)}>
            <OneLine>{org.name}</OneLine>
          </Button>
        ))}
      </div>
    </Modal>
  )
}

function DeleteDialog() {
  const { useActions } = useAgentsPage()
  const agent = useActions(({ deleting }) => deleting)
  const isDeleting = useActions(({ deletingAgent }) => deletingAgent === agent?.id)
  const { askToDelete, confirmDeleteAgent } = useActions.getState()
  if (!agent) return null
  // Cancelling only clears the question. A failed deletion leaves it set, so the dialog stays open
  // for another try.
  const close = () => askToDelete(null)
  return (
    <ConfirmDialog
      open
      title={<OneLine>Delete {agent.name}?</OneLine>}
      verb="Yes, delete forever"
      busy={isDeleting && 'Deleting…'}
      onConfirm={() => void confirmDeleteAgent()}
      onCancel={close}
      onBackdropClick={close}
    >
      This permanently deletes the agent, its memory, transcripts, and skills. This cannot be undone.
    </ConfirmDialog>
  )
}
