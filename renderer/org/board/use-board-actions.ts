import { useState } from 'react'
import { useDepartmentStore } from '../../stores.ts'
import type { DeptRender, DivisionRender } from './board-model.ts'
import type { SeatScope } from './drag/drag-intent.ts'

type Picker = { mode: 'manager' | 'worker'; scope: SeatScope; scopeId: string; headerLabel: string }
type Unit = { id: string; name: string; templateSlot: string | undefined }

/** What the cards ask for. One object for the life of the board, so that no card is drawn anew for it. */
export type BoardActions = {
  pickManager(scope: SeatScope, scopeId: string, headerLabel: string): void
  pickWorker(departmentId: string, headerLabel: string): void
  renameDivision(divisionId: string, name: string): void
  renameDepartment(departmentId: string, name: string): void
  addDepartment(name: string, divisionId: string): Promise<void>
  askToDeleteDivision(division: DivisionRender): void
  askToDeleteDepartment(department: DeptRender): void
  addDivision(): void
}

/** Which dialog is open, and about what. */
export type BoardDialog =
  | ({ kind: 'picker' } & Picker)
  | { kind: 'add-division' }
  | ({ kind: 'delete-division' } & Unit)
  | ({ kind: 'delete-department' } & Unit)

export function useBoardActions() {
  const [dialog, setDialog] = useState<BoardDialog | null>(null)
  const [actions] = useState(() => createActions(setDialog))
  return { actions, dialog, closeDialog: () => setDialog(null) }
}

function createActions(open: (dialog: BoardDialog) => void): BoardActions {
  const chart = useDepartmentStore.getState
  const warn = (about: string, details: object) => console.warn(`[OrgBoard] ${about}`, details)
  return {
    pickManager: (scope, scopeId, headerLabel) =>
      open({ kind: 'picker', mode: 'manager', scope, scopeId, headerLabel }),
    pickWorker: (scopeId, headerLabel) =>
      open({ kind: 'picker', mode: 'worker', scope: 'department', scopeId, headerLabel }),
    async renameDivision(divisionId, name) {
      const answer = await chart().renameDivision(divisionId, name)
      if (!answer.success) warn('renameDivision failed', { divisionId, error: answer.error })
    },
    async renameDepartment(departmentId, name) {
      if (!(await chart().updateDepartment(departmentId, { name }))) warn('updateDepartment failed', { departmentId })
    },
    async addDepartment(name, divisionId) {
      try {
        const department = await chart().addDepartment(name, divisionId)
        if (!department) warn('addDepartment returned null', { divisionId })
      } catch (error) {
        warn('addDepartment failed', { divisionId, error })
      }
    },
    askToDeleteDivision: ({ divisionId: id, displayName: name, templateSlot }) =>
      open({ kind: 'delete-division', id, name, templateSlot }),
    askToDeleteDepartment: ({ departmentId: id, displayName: name, templateSlot }) =>
      open({ kind: 'delete-department', id, name, templateSlot }),
    addDivision: () => open({ kind: 'add-division' }),
  }
}
