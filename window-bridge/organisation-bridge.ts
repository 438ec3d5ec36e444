/*
 * Lays out the calls by which a page reads and changes the agent board, sections, divisions,
 * departments and organisations. Every member is made by the transport's request with a channel
 * and a number, so nothing here listens for changes or sends one-way messages.
 */
import type { BridgeTransport } from './bridge-transport.ts'

/**
 * Follows the returned object, so renaming a member changes this type and shows up as a compile
 * error where the old name is used.
 */
export type OrganisationBridge = ReturnType<typeof createOrganisationBridge>

/**
 * Method and channel names do not always correspond: assignManager goes to
 * "dori:orgboard-assign-manager". Search by channel to find the other end.
 */
export function createOrganisationBridge({ request }: BridgeTransport) {
  // Similar calls differ in their numbers: deleteDivision has 2 but deleteOrg 1, and
  // createDepartmentInDivision has 2 but departmentCreate 1. The last two are separate channels as
  // well, so one cannot stand in for the other.
  return {
    getAgentBoard: request('dori:get-agent-board', 0),
    saveAgentBoard: request('dori:save-agent-board', 1),
    addBoardColumn: request('dori:add-board-column', 1),
    renameBoardColumn: request('dori:rename-board-column', 2),
    removeBoardColumn: request('dori:remove-board-column', 1),
    moveAgentInBoard: request('dori:move-agent-in-board', 3),
    getSections: request('dori:get-sections', 0),
    createSection: request('dori:create-section', 1),
    updateSection: request('dori:update-section', 2),
    deleteSection: request('dori:delete-section', 1),
    moveAgentToSection: request('dori:move-agent-to-section', 2),
    getDivisions: request('dori:get-divisions', 0),
    createDivision: request('dori:create-division', 3),
    renameDivision: request('dori:rename-division', 2),
    deleteDivision: request('dori:delete-division', 2),
    createDepartmentInDivision: request('dori:create-department-in-division', 2),
    moveDepartmentToDivision: request('dori:move-department-to-division', 2),
    assignManager: request('dori:orgboard-assign-manager', 4),
    reorderDeptWorkers: request('dori:orgboard-reorder-dept-workers', 2),
    setDeptWorkerLayout: request('dori:orgboard-set-dept-worker-layout', 2),
    getOrgs: request('dori:get-orgs', 0),
    createOrg: request('dori:create-org', 2),
    renameOrg: request('dori:rename-org', 2),
    deleteOrg: request('dori:delete-org', 1),
    moveAgentToOrg: request('dori:move-agent-to-org', 2),
    setBrainActiveOrg: request('dori:set-brain-active-org', 1),
    departmentList: request('dori:department-list', 0),
    departmentCreate: request('dori:department-create', 1),
    departmentUpdate: request('dori:department-update', 2),
    departmentDelete: request('dori:department-delete', 1),
    departmentAssignAgent: request('dori:department-assign-agent', 3),
    departmentRemoveAgent: request('dori:department-remove-agent', 2),
    departmentGetForAgent: request('dori:department-get-for-agent', 1),
  }
}
