/** What the pages ask of the organisation. Refusals cross as sentences; those of changes to the chart are logged, too. */
import { errorMessage, settle } from '../../window-bridge/result.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import type { createOrganisation } from './create-organisation.ts'
import type { ShownOrganisation } from './shown-organisation.ts'

type Dependencies = ReturnType<typeof createOrganisation> & {
  shownOrganisation: Pick<ShownOrganisation, 'show'>
  log: (message: string) => void
}

/**
 * Ties each request name to its work, which runs only when a page asks. Changes mostly answer
 * through `outcome`, with a success flag, and readings through `orError`, with the value or an
 * error; the board's answers go out without either.
 */
export function answerOrganisationRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  answerChartRequests(answer, dependencies)
  answerRegistryRequests(answer, dependencies)
  const { agentBoard: board, sections, agentSections, orgChartOperations: chart } = dependencies
  answer('dori:get-agent-board', () => board.getBoardConfig())
  answer('dori:save-agent-board', (config) => board.setBoardConfig(config))
  answer('dori:add-board-column', (name) => board.addColumn(name))
  answer('dori:rename-board-column', (columnId, name) => board.renameColumn(columnId, name))
  answer('dori:remove-board-column', (columnId) => board.removeColumn(columnId))
  answer('dori:move-agent-in-board', (agentId, columnId, index) => board.moveAgent(agentId, columnId, index))

  answer('dori:get-sections', () => orError(() => sections.getSections()))
  answer('dori:create-section', (name) => orError(() => sections.createSection(name)))
  // `void` drops what the call returns, so the page learns only whether it worked.
  answer('dori:update-section', (id, patch) => outcome(() => void sections.updateSection(id, patch)))
  answer('dori:delete-section', (id) => outcome(() => void chart.deleteSection(id)))
  answer('dori:move-agent-to-section', (agentId, sectionId) =>
    outcome(() => void agentSections.moveAgentToSection(agentId, sectionId)),
  )
}

function answerChartRequests(answer: AnswerRequest, dependencies: Dependencies) {
  const { orgFiles, orgChartOperations: chart, managerSeats: seats, shownOrganisation, log } = dependencies
  // Takes the start of the log line first and the message later, so it fits the `report` of
  // `outcome` and `orError`. `RENAME_ORG failed: id="org-rs" ->` and the message `not found`
  // become `[ipc] RENAME_ORG failed: id="org-rs" -> not found`.
  const logged =
    (what: string) =>
    (message: string): void =>
      log(`[ipc] ${what} ${message}`)

  answer('dori:get-divisions', () => {
    // A list has no `error` property, so the test below tells a failure from the divisions. The
    // page gets an empty list then, and the reason stands only in the log.
    const divisions = orError(() => orgFiles.requireDivisions(), logged('GET_DIVISIONS failed:'))
    return 'error' in divisions ? [] : divisions
  })
  answer('dori:create-division', (name, orgId, options) =>
    outcome(
      () => ({ division: chart.createDivision(name, orgId, options) }),
      logged(`CREATE_DIVISION failed: name=${quote(name)} orgId=${quote(orgId)} ->`),
    ),
  )
  answer('dori:rename-division', (id, name) =>
    outcome(() => ({ division: chart.renameDivision(id, name) }), logged(`RENAME_DIVISION failed: id=${quote(id)} ->`)),
  )
  answer('dori:delete-division', (id, options) =>
    outcome(
      () => chart.deleteDivision(id, { force: options?.force === true }),
      logged(`DELETE_DIVISION failed: id=${quote(id)} force=${options?.force === true} ->`),
    ),
  )
  answer('dori:create-department-in-division', (name, divisionId) =>
    outcome(
      () => ({ department: chart.createDepartmentInDivision(name, divisionId) }),
      logged(`CREATE_DEPARTMENT_IN_DIVISION failed: name=${quote(name)} divisionId=${quote(divisionId)} ->`),
    ),
  )
  answer('dori:move-department-to-division', (id, divisionId) =>
    outcome(() => chart.moveDepartmentToDivision(id, divisionId)),
  )

  answer('dori:orgboard-assign-manager', (scope, scopeId, agentId, orgId) =>
    outcome(
      () => {
        // The cast only satisfies the type checker: `scope` is handed on as it came and need not
        // be `org`.
        if (scope !== 'lead') return seats.assignManager(scope as 'org', scopeId, agentId)
        // A lead's seat is found by organisation and kind, so `scopeId` alone is not enough. These
        // errors are thrown inside `outcome` and reach the page as an ordinary refusal.
        if (!orgId) throw new Error("assignManager: 'lead' scope requires orgIdForLead — pass the active org id")
        if (scopeId !== 'strategy' && scopeId !== 'delivery') {
          throw new Error("assignManager: lead scopeId must be 'strategy' or 'delivery'")
        }
        return seats.assignManagerForLead(orgId, scopeId, agentId)
      },
      logged(`ORG_BOARD_ASSIGN_MANAGER failed scope=${scope} scopeId=${scopeId} agent=${agentId}:`),
    ),
  )
  answer('dori:orgboard-reorder-dept-workers', (id, agentIds) =>
    outcome(() => seats.reorderDeptWorkers(id, agentIds), logged(`ORG_BOARD_REORDER_DEPT_WORKERS failed dept=${id}:`)),
  )
  answer('dori:orgboard-set-dept-worker-layout', (id, layout) =>
    outcome(
      () => seats.setDeptWorkerLayout(id, layout),
      logged(`ORG_BOARD_SET_DEPT_WORKER_LAYOUT failed dept=${id} layout=${layout}:`),
    ),
  )

  answer('dori:get-orgs', () => orgFiles.listOrgs())
  answer('dori:create-org', (name, templateId) => outcome(() => ({ org: chart.createOrg(name, templateId) })))
  answer('dori:rename-org', (id, name) =>
    outcome(() => ({ org: chart.renameOrg(id, name) }), logged(`RENAME_ORG failed: id=${quote(id)} ->`)),
  )
  answer('dori:delete-org', async (id) => {
    // deleteOrg is asynchronous, so `outcome` won't do: it would spread the promise and report
    // success before the work was done, and a later refusal would escape its catch.
    const deletion = await settle(chart.deleteOrg(id))
    if (deletion.ok) return { ...deletion.value, success: true as const }
    const { error } = deletion
    logged(`DELETE_ORG failed: id=${quote(id)} ->`)(error)
    return { success: false as const, error }
  })
  answer('dori:move-agent-to-org', (agentId, orgId) =>
    outcome(
      () => chart.moveAgentToOrg(agentId, orgId),
      logged(`MOVE_AGENT_TO_ORG failed: agent=${agentId} -> org=${orgId}:`),
    ),
  )
  answer('dori:set-brain-active-org', (orgId) => {
    log(`[ipc] SET_BRAIN_ACTIVE_ORG -> ${quote(orgId)}`)
    // A page that names no organisation passes null on, never undefined.
    shownOrganisation.show(orgId ?? null)
    return { success: true as const }
  })
}

function answerRegistryRequests(answer: AnswerRequest, { orgFiles, departmentRegistry: registry, log }: Dependencies) {
  answer('dori:department-list', () =>
    orError(
      () => orgFiles.requireDepartments(),
      (message) => log(`[ipc] DEPARTMENT_LIST failed: ${message}`),
    ),
  )
  answer('dori:department-create', (department) => orError(() => registry.createDepartment(department)))
  answer('dori:department-update', (id, patch) => orError(() => registry.updateDepartment(id, patch)))
  answer('dori:department-delete', (id) => outcome(() => void registry.deleteDepartment(id)))
  answer('dori:department-assign-agent', (id, agentId, role) =>
    outcome(() => void registry.assignAgent(id, agentId, role === 'manager' ? 'manager' : 'worker')),
  )
  answer('dori:department-remove-agent', (id, agentId) => {
    registry.removeAgent(id, agentId)
    return { success: true as const }
  })
  answer('dori:department-get-for-agent', (agentId) => orError(() => registry.getDepartmentForAgent(agentId)))
}

/**
 * The quotes make an empty string visible in the log as `""`. A missing value becomes null first,
 * since `JSON.stringify` gives no text for undefined.
 */
const quote = (value: string | null | undefined) => JSON.stringify(value ?? null)

// biome-ignore lint/suspicious/noConfusingVoidType: most changes have nothing to tell.
function outcome<Value extends object>(work: () => Value | void, report?: (message: string) => void) {
  try {
    // Spreading undefined adds nothing, so work that returns nothing answers with `success` alone.
    // The flag comes last, so no field of the value can replace it.
    return { ...(work() as Value), success: true as const }
  } catch (error) {
    // The log and the page get the same sentence; without `report`, only the page learns of the
    // refusal.
    report?.(errorMessage(error))
    return { success: false as const, error: errorMessage(error) }
  }
}

/**
 * Passes the value on unchanged, without a success flag. The caller tells a failure by its `error`
 * property, so this suits only values that have none of their own.
 */
function orError<Value>(work: () => Value, report?: (message: string) => void): Value | { error: string } {
  try {
    return work()
  } catch (error) {
    report?.(errorMessage(error))
    return { error: errorMessage(error) }
  }
}
