/*
 * Lists the agents that match a search, managers first, and hands the chosen one to the caller.
 * The caller does the actual assigning; the dialog waits for its promise, closes when that
 * resolves, and stays open with the message when it rejects. One choice runs at a time, and its
 * row is marked as busy meanwhile.
 */
import { useDeferredValue, useState } from 'react'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { Badge, icons, ListRow, Modal, Note, SearchField } from '../../../kit/index.ts'
import { compareNames } from '../../../state/compare-names.ts'
import { AgentAvatar } from '../../agent-avatar.tsx'
import { useTarvioAgents } from '../../use-tarvio-agents.ts'
import type { SeatScope } from '../drag/drag-intent.ts'
import './board-dialogs.css'

/**
 * The mode and scope change the subtitle alone, and the scope counts only for a manager. What a
 * choice does is up to the caller.
 */
type AgentPickerProps = {
  mode: 'manager' | 'worker'
  scope: SeatScope
  headerLabel: string
  /** Rejects with a sentence for the user. */
  onSelect: (agentId: string) => Promise<void>
  onClose: () => void
}

/** More than the dialog has room for. The others follow as soon as it is open. */
const ROWS_AT_FIRST = 20

const SEATS = { org: 'Executive — CEO seat', division: 'Division chief', department: 'Department manager' }

/** Chooses an agent for a seat, or for the workers of a department. */
export function AgentPicker({ mode, scope, headerLabel, onSelect, onClose }: AgentPickerProps) {
  const { agents } = useTarvioAgents()
  const [search, setSearch] = useState('')
  const [busyId, setBusyId] = useState<string | null>(null)
  const [error, setError] = useState('')
  // The first render gets 20 and React then renders again in the background with infinity, at
  // which the slice takes every row. With 300 agents, 20 are drawn at first and 300 soon after.
  const rowCount = useDeferredValue(Number.POSITIVE_INFINITY, ROWS_AT_FIRST)
  // An empty search matches everyone, because each string includes the empty one.
  const wanted = search.trim().toLowerCase()
  // The filter makes a new array, so sorting in place leaves the shared list alone. For a manager
  // against a non-manager the difference is 0 - 1 = -1, which puts the manager first; equals go by
  // name.
  const shown = agents
    .filter(({ name, role }) => name.toLowerCase().includes(wanted) || (role ?? '').toLowerCase().includes(wanted))
    .sort(
      (one, other) =>
        Number(other.isManager ?? false) - Number(one.isManager ?? false) || compareNames(one.name, other.name),
    )

  const choose = async (agentId: string) => {
    // Further clicks are dropped until the running choice has ended.
    if (busyId) return
    setBusyId(agentId)
    // The message of an earlier try goes before the new one starts.
    setError('')
    try {
      await onSelect(agentId)
      // Reached only when the choice went through; a rejection skips it and keeps the dialog open.
      onClose()
    } catch (failure) {
      console.error('[OrgBoard] AgentPickerModal onSelect failed', { agentId, failure })
      setError(errorMessage(failure) || 'Could not assign agent')
    }
    // Runs after a failure too, or no other agent could be chosen.
    setBusyId(null)
  }

  return (
    <Modal
      width={320}
      title={headerLabel}
      subtitle={mode === 'worker' ? 'Worker — added to department roster' : SEATS[scope]}
      onClose={onClose}
      onEscape={onClose}
      onBackdropClick={onClose}
    >
      <div className="board-picker">
        <SearchField value={search} onChange={setSearch} placeholder="Search agents…" autoFocus />
        {error && <Note tone="warn">{error}</Note>}
        {shown.length === 0 && (
          <p>
            {agents.length === 0
              ? 'No agents in this org yet. Say "create an agent that..." in the main chat.'
              : 'No agents match your search.'}
          </p>
        )}
        {shown.slice(0, rowCount).map(({ id, name, role, isManager }) => (
          <div key={id} className="board-picker-row" data-busy={busyId === id}>
            <ListRow
              picture={<AgentAvatar agentId={id} agentName={name} size={20} />}
              title={name}
              detail={role || undefined}
              trailing={
                isManager && (
                  <Badge>
                    <span title="Manager tier (isManager)">
                      <icons.manager size={10} weight="fill" /> manager
                    </span>
                  </Badge>
                )
              }
              onOpen={() => void choose(id)}
            />
          </div>
        ))}
      </div>
    </Modal>
  )
}
