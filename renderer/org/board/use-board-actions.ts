/*
 * Connects the cards with the department store and with the dialogs of the board. Picking,
 * deleting and adding a division only set which dialog is open; renaming and adding a department
 * go to the store at once. Failures are logged and handed on as a short error for the board to
 * show.
 */
import { useState } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import { useDepartmentStore } from '../../stores.ts'
import { useBriefError } from '../use-brief-error.ts'
import type { DeptRender, DivisionRender } from './board-model.ts'
import type { SeatScope } from './drag/drag-intent.ts'

/**
 * For a worker, `scopeId` is the department that the agent joins; for a manager, it is whatever
 * unit `scope` names.
 */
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
  const { error, tell } = useBriefError()
  // The initializer runs once, so the actions keep the `tell` of the first render. Whatever is
  // passed in here must stay valid for the life of the board.
  const [actions] = useState(() => createActions(setDialog, tell))
  /** Only this one: what it has asked for may end after the user has opened another. */
  const closeDialog = () => setDialog((open) => (open === dialog ? null : open))
  return { actions, dialog, closeDialog, error }
}

function createActions(open: (dialog: BoardDialog) => void, tell: (error: string) => void): BoardActions {
  // The function is kept, not its result: each action calls it and so reads the store as it is
  // then, not as it was when the board was mounted.
  const chart = useDepartmentStore.getState
  // The details are for the console; the user gets the text alone.
  const fail = (error: string, details: object) => {
    console.warn(`[OrgBoard] ${error}`, details)
    tell(error)
  }
  return {
    pickManager: (scope, scopeId, headerLabel) =>
      open({ kind: 'picker', mode: 'manager', scope, scopeId, headerLabel }),
    pickWorker: (scopeId, headerLabel) =>
      open({ kind: 'picker', mode: 'worker', scope: 'department', scopeId, headerLabel }),
    // A refusal comes back as an answer with `success: false`, not as an exception.
    async renameDivision(divisionId, name) {
      const answer = await chart().renameDivision(divisionId, name)
      if (!answer.success) fail(answer.error, { divisionId })
    },
    async renameDepartment(departmentId, name) {
      const answer = await chart().updateDepartment(departmentId, { name })
      if (!answer.success) fail(answer.error, { departmentId })
    },
    // The promise is fulfilled even when the store throws, so who waits for it learns that the
    // attempt has ended, not how.
    async addDepartment(name, divisionId) {
      try {
        const department = await chart().addDepartment(name, divisionId)
        // A null answer is only logged; the catch below also tells the user.
        if (!department) console.warn('[OrgBoard] addDepartment returned null', { divisionId })
      } catch (error) {
        fail(errorMessage(error), { divisionId })
      }
    },
    // The dialog gets its own copy of id, name and slot, as they were when the user asked.
    askToDeleteDivision: ({ divisionId: id, displayName: name, templateSlot }) =>
      open({ kind: 'delete-division', id, name, templateSlot }),
    askToDeleteDepartment: ({ departmentId: id, displayName: name, templateSlot }) =>
      open({ kind: 'delete-department', id, name, templateSlot }),
    addDivision: () => open({ kind: 'add-division' }),
  }
}
