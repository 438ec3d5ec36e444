/*
 * Draws the row of buttons for one agent and turns their clicks into requests to the stores.
 * Moving and deleting only name the agent, whereupon a dialog asks further, while exporting starts
 * at once. The busy labels come from the ids that the stores hold during the work, so another
 * agent's row doesn't show them.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { Button, icons } from '../../kit/index.ts'
import { useDepartmentStore } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import './actions.css'

/** What can be done with the whole agent. */
export function ActionRow({ agent }: { agent: AgentStatusRow }) {
  const { useActions, useReimport } = useAgentsPage()
  // With a single org there is nowhere to move to, and the button is left out.
  const hasOtherOrgs = useDepartmentStore(({ orgs }) => orgs.length > 1)
  const isExporting = useActions(({ exportingAgent }) => exportingAgent === agent.id)
  const isMoving = useActions(({ movingAgent }) => movingAgent === agent.id)
  // Holds one id for the whole page: while any agent is re-imported the button is disabled for
  // all, but only the row of that agent says so.
  const reimporting = useReimport((state) => state.reimporting)
  const { openExportModal, askWhereTo, askToDelete } = useActions.getState()
  return (
    <div className="agent-actions">
      <Button
        icon={icons.download}
        title="Export as .tarvio-agent.json"
        busy={isExporting && 'Exporting…'}
        onClick={() => void openExportModal(agent)}
      >
        Export
      </Button>
      {agent.hasImportSpec && (
        <Button
          icon={icons.retry}
          title={
            agent.importedFromUrl ? `Re-import latest from ${agent.importedFromUrl}` : 'Re-import the cached version'
          }
          disabled={reimporting !== null}
          busy={reimporting === agent.id && 'Re-importing…'}
          onClick={() => useReimport.getState().ask(agent)}
        >
          Re-import
        </Button>
      )}
      {hasOtherOrgs && (
        <Button
          title="Move this agent to a different organization"
          busy={isMoving && 'Moving…'}
          onClick={() => askWhereTo(agent)}
        >
          Move to org
        </Button>
      )}
      <Button kind="danger" icon={icons.remove} onClick={() => askToDelete(agent)}>
        Delete
      </Button>
    </div>
  )
}
