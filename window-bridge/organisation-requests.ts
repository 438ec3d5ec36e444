/** What the pages ask of the organisation and its chart. An answer without `success: true` says what was wrong. */
import type {
  BoardColumn,
  BoardConfig,
  DepartmentRecord,
  DivisionLead,
  DivisionRecord,
  OrgRecord,
  RegistryDepartment,
  SectionRecord,
} from './organisation.ts'

/**
 * The literal `false` lets TypeScript tell the two arms of `Outcome` apart, so `error` can be read
 * only once `success` has been compared.
 */
type Failure = { success: false; error: string }
/**
 * The value's fields stand beside the flag, not under a key of their own: `Outcome<{ org:
 * OrgRecord }>` succeeds as `{ success: true, org }`. Without a type argument, success carries the
 * flag alone.
 */
type Outcome<Value extends object = object> = ({ success: true } & Value) | Failure
/**
 * No flag marks success here, so a caller looks for `error` itself. Where `Value` may be null, as
 * for an agent's department, null has to be ruled out before `'error' in answer`, which throws on
 * it.
 */
type OrError<Value> = Value | { error: string }
type Named = { id: string; name: string }
type Seats = { clearedSeats: number; agentsRemovedFromWorkerLists: number }

/**
 * Each key is a channel; its function type gives the arguments in order and the answer, which a
 * page gets through a promise. Answers such as `BoardConfig` have no error arm, so a failure there
 * can show only as a rejection.
 */
export type OrganisationRequests = {
  'dori:get-agent-board': () => BoardConfig
  'dori:save-agent-board': (board: BoardConfig) => void
  'dori:add-board-column': (name: string) => BoardColumn
  'dori:rename-board-column': (columnId: string, name: string) => void
  'dori:remove-board-column': (columnId: string) => void
  'dori:move-agent-in-board': (agentId: string, columnId: string, index: number) => void

  'dori:get-sections': () => OrError<SectionRecord[]>
  'dori:create-section': (name: string) => OrError<SectionRecord>
  'dori:update-section': (
    sectionId: string,
    patch: Partial<Pick<SectionRecord, 'name' | 'powerups' | 'agentIds'>>,
  ) => Outcome
  'dori:delete-section': (sectionId: string) => Outcome
  'dori:move-agent-to-section': (agentId: string, sectionId: string) => Outcome

  'dori:get-divisions': () => DivisionRecord[]
  'dori:create-division': (
    name: string,
    orgId?: string,
    options?: { leadId?: DivisionLead | null },
  ) => Outcome<{ division: DivisionRecord }>
  'dori:rename-division': (divisionId: string, name: string) => Outcome<{ division: Named }>
  'dori:delete-division': (
    divisionId: string,
    options?: { force?: boolean },
  ) => Outcome<{
    id: string
    deletedDepartmentIds: string[]
    migratedAgentIds: string[]
    /**
     * Not optional: even when `migratedAgentIds` is empty, the answer has to name a department.
     */
    fallbackDepartmentId: string
    forced: boolean
  }>
  'dori:create-department-in-division': (name: string, divisionId: string) => Outcome<{ department: Named }>
  'dori:move-department-to-division': (departmentId: string, divisionId: string) => Outcome<{ movedAgentIds: string[] }>
  /** For a lead's seat, `orgId` names its organisation. */
  'dori:orgboard-assign-manager': (
    scope: string,
    scopeId: string,
    agentId: string | null,
    orgId?: string,
  ) => Outcome<Seats>
  'dori:orgboard-reorder-dept-workers': (departmentId: string, agentIds: string[]) => Outcome
  'dori:orgboard-set-dept-worker-layout': (departmentId: string, layout: 'stack' | 'peers') => Outcome

  'dori:get-orgs': () => OrgRecord[]
  'dori:create-org': (name: string, templateId?: string) => Outcome<{ org: OrgRecord }>
  'dori:rename-org': (orgId: string, name: string) => Outcome<{ org: Named }>
  'dori:delete-org': (
    orgId: string,
  ) => Outcome<{ deletedAgentIds: string[]; deletedDivisionIds: string[]; deletedDepartmentIds: string[] }>
  'dori:move-agent-to-org': (agentId: string, orgId: string) => Outcome<{ divisionId: string; divisionName: string }>
  /** The organisation that the user looks at. */
  'dori:set-brain-active-org': (orgId?: string | null) => { success: true }

  /** Those of the chart. All other calls on departments mean the flat registry beside it. */
  'dori:department-list': () => OrError<DepartmentRecord[]>
  'dori:department-create': (department: {
    /**
     * Only the name is required, yet the answered record has `description` and `color` as plain
     * strings, so whoever handles the call must fill them in.
     */
    name: string
    description?: string
    color?: string
  }) => OrError<RegistryDepartment>
  'dori:department-update': (
    departmentId: string,
    patch: Partial<Omit<RegistryDepartment, 'tokenBudget'>> & {
      /**
       * `Partial` reaches one level deep, so the budget is taken out and added again with optional
       * fields of its own. A patch such as `{ tokenBudget: { daily: 500 } }` has to be merged,
       * since replacing the budget would lose `spent` and `lastReset`.
       */
      tokenBudget?: Partial<RegistryDepartment['tokenBudget']>
    },
  ) => OrError<RegistryDepartment>
  'dori:department-delete': (departmentId: string) => Outcome
  'dori:department-assign-agent': (departmentId: string, agentId: string, role: string) => Outcome
  'dori:department-remove-agent': (departmentId: string, agentId: string) => { success: true }
  'dori:department-get-for-agent': (agentId: string) => OrError<RegistryDepartment | null>
}
