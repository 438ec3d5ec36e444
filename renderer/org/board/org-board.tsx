/*
 * Shows the whole chart of the active org, or a placeholder while there is none or it is still
 * loading. The board joins three parts: the chart built from the data, the view that pans and
 * zooms it through two element refs, and the actions by which cards open dialogs or change the
 * store. One dialog is open at a time, chosen by its kind. What is picked in the agent picker is
 * written to the store here; failures of the actions appear as a toast.
 */
import { useRef } from 'react'
import { BriefToast, Button, EmptyState, IconButton, icons, Loading, Toasts } from '../../kit/index.ts'
import { useDepartmentStore } from '../../stores.ts'
import type { OrgBoardData } from './board-model.ts'
import { BoardZoomContext } from './board-zoom-context.ts'
import { DivisionColumn } from './cards/division-column.tsx'
import { SeatCard } from './cards/seat-card.tsx'
import { AddDivisionDialog } from './dialogs/add-division.tsx'
import { AgentPicker } from './dialogs/agent-picker.tsx'
import { DeleteDepartmentDialog } from './dialogs/delete-department.tsx'
import { DeleteDivisionDialog } from './dialogs/delete-division.tsx'
import { DragPreview } from './drag/drag-preview.tsx'
import { type BoardActions, type BoardDialog, useBoardActions } from './use-board-actions.ts'
import { useBoardView } from './use-board-view.ts'
import { useOrgBoardData } from './use-org-board-data.ts'
import './org-board.css'

/** The page on which the user sees and arranges the whole organisation. */
export function OrgBoard() {
  const data = useOrgBoardData()
  // Loading counts only while there are no divisions yet, so a later reload leaves the board and
  // its view in place.
  const isComing = useDepartmentStore(({ loading, divisions }) => loading && divisions.length === 0)
  // The key mounts a new board for another org: pan, zoom and an open dialog of the previous one
  // are not carried over.
  if (data.ready && data.owner && !isComing) return <Board key={data.owner.scopeId} data={data} />
  return (
    <div className="board-nothing">
      {isComing ? (
        <Loading text="Loading org board..." />
      ) : (
        <EmptyState icon={icons.network} title="No active org" hint="Create or select an org to see the board." />
      )}
    </div>
  )
}

function Board({ data }: { data: OrgBoardData }) {
  const viewport = useRef<HTMLDivElement>(null)
  const chart = useRef<HTMLDivElement>(null)
  // Both refs are still empty during the first render; the hook reads them once the elements are
  // mounted. Its controls stay the same objects, so `getZoom` as context value draws no consumer
  // anew when the zoom changes. Who needs the zoom asks for it at that moment.
  const view = useBoardView(viewport, chart)
  const { actions, dialog, closeDialog, error } = useBoardActions()
  return (
    <BoardZoomContext value={view.getZoom}>
      <div className="board">
        <div ref={viewport} className="board-viewport" data-panning="false">
          <div ref={chart} className="board-chart">
            <Chart data={data} actions={actions} />
          </div>
        </div>
        {(['left', 'right'] as const).map((side) => (
          <button
            key={side}
            type="button"
            className="board-side-tab"
            data-side={side}
            aria-label="Add division"
            title="Add division"
            onClick={actions.addDivision}
          >
            + Add division
          </button>
        ))}
        <div className="board-zoom">
          <IconButton place="header" icon={icons.add} label="Zoom in" onClick={view.zoomIn} />
          <IconButton place="header" icon={icons.less} label="Zoom out" onClick={view.zoomOut} />
          <Button size="small" title="Fit to screen" onClick={view.fit}>
            Fit
          </Button>
        </div>
      </div>
      <DragPreview />
      <Toasts at="bottom-center" level="notice">
        {error && (
          <BriefToast key={error.key} tone="error">
            {error.text}
          </BriefToast>
        )}
      </Toasts>
      {dialog && <Dialog dialog={dialog} onClose={closeDialog} />}
    </BoardZoomContext>
  )
}

function Chart({ data: { owner, divisions, extraDivisions }, actions }: { data: OrgBoardData; actions: BoardActions }) {
  // For the type's sake: the board is mounted only with an owner.
  if (!owner) return null
  // Leadership comes first, then the other divisions, then the extra ones, each group in the order
  // it had. From sales, leadership, operations and one extra division come leadership, sales,
  // operations, extra.
  const columns = [
    ...divisions.filter(({ templateSlot }) => templateSlot === 'leadership'),
    ...divisions.filter(({ templateSlot }) => templateSlot !== 'leadership'),
    ...extraDivisions,
  ]
  return (
    <>
      <SeatCard
        node={owner}
        onAssignManager={() => actions.pickManager('org', owner.scopeId, 'Assign executive (CEO)')}
      />
      <div className="board-divisions">
        {columns.map((division) => (
          <DivisionColumn key={division.divisionId} division={division} actions={actions} />
        ))}
      </div>
    </>
  )
}

function Dialog({ dialog, onClose }: { dialog: BoardDialog; onClose: () => void }) {
  switch (dialog.kind) {
    case 'picker':
      // The picker receives the promise, so a failed assignment reaches it as a rejection and not
      // the board's toast.
      return <AgentPicker {...dialog} onSelect={(agentId) => assign(dialog, agentId)} onClose={onClose} />
    case 'add-division':
      return <AddDivisionDialog onClose={onClose} />
    case 'delete-division':
      return <DeleteDivisionDialog {...dialog} onClose={onClose} />
    case 'delete-department':
      return <DeleteDepartmentDialog {...dialog} onClose={onClose} />
  }
}

/**
 * Resolves when the agent has its place and throws otherwise, with a text for the user. In worker
 * mode `scopeId` is a department's id and `scope` is not needed.
 */
async function assign({ mode, scope, scopeId }: BoardDialog & { kind: 'picker' }, agentId: string): Promise<void> {
  const { assignManager, assignAgent } = useDepartmentStore.getState()
  if (mode === 'worker') {
    // This call answers with a bare boolean, so the text of the error is made up here; assigning a
    // manager brings its own.
    if (await assignAgent(scopeId, agentId)) return
    console.warn('[OrgBoard] assignAgent (worker) failed', { scopeId, agentId })
    throw new Error('Failed to add worker')
  }
  const answer = await assignManager(scope, scopeId, agentId)
  if (answer.success) return
  console.warn('[OrgBoard] assignManager failed', { scope, scopeId, agentId })
  throw new Error(answer.error || 'Failed to assign manager')
}
