/*
 * Shows a dialog in which the user ticks agents to put into one department. The parent supplies
 * the candidates and does the adding; the dialog keeps only the ticked ids and whether a save is
 * running. Saving hands over the ids and waits: the dialog closes when that succeeds, and stays
 * open with its ticks when it fails.
 */
import { useState } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { Button, Checkbox, Modal, OneLine } from '../../kit/index.ts'
import { type DepartmentView, getDepartmentDisplayName } from '../chart-view.ts'

type AddAgentsModalProps = {
  department: DepartmentView
  candidates: AgentStatusRow[]
  /** In the order in which they were ticked. */
  onSave: (agentIds: string[]) => Promise<void>
  onClose: () => void
}

export function AddAgentsModal({ department, candidates, onSave, onClose }: AddAgentsModalProps) {
  const [selectedIds, setSelectedIds] = useState<string[]>([])
  const [saving, setSaving] = useState(false)
  const count = selectedIds.length
  // A newly ticked id goes to the end, which keeps the order that onSave promises. Ticking again
  // after unticking therefore moves an agent to the back.
  const tick = (agentId: string, isTicked: boolean) =>
    setSelectedIds(isTicked ? [...selectedIds, agentId] : selectedIds.filter((id) => id !== agentId))
  const save = async () => {
    setSaving(true)
    try {
      await onSave(selectedIds)
      // Reached only when onSave has resolved; a rejection skips it and leaves the dialog open.
      onClose()
    } catch {
      // Those who were added before are on the board; the user can try the others again.
    }
    // Runs after a failure too, so that the button can be used again.
    setSaving(false)
  }
  return (
    <Modal
      width={280}
      title="Add agents"
      subtitle={`${getDepartmentDisplayName(department)}${count > 0 ? ` · ${count} selected` : ''}`}
      onClose={onClose}
      onBackdropClick={onClose}
      onEscape={() => {}} // it must not reach the board below while agents are ticked
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="accent" disabled={count === 0} busy={saving && 'Adding...'} onClick={() => void save()}>
            {count > 0 ? `Add (${count})` : 'Add'}
          </Button>
        </>
      }
    >
      <div className="department-candidates">
        {candidates.length === 0 && <p>No agents available to add.</p>}
        {candidates.map(({ id, name, role }) => (
          <Checkbox
            key={id}
            shape="round"
            checked={selectedIds.includes(id)}
            onChange={(isTicked) => tick(id, isTicked)}
            label={
              <>
                <OneLine>{name}</OneLine>
                <small title={role || 'Agent'}>{role || 'Agent'}</small>
              </>
            }
          />
        ))}
      </div>
    </Modal>
  )
}
