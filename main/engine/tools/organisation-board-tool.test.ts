/*
 * Checks which organisation's board the tool answers in each case of the table. The fake manager's
 * snapshot only echoes the id it was asked for, so the answer itself shows which organisation was
 * chosen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createOrganisationBoardTool } from './organisation-board-tool.ts'

const boards = [
  { active: 'b', orgs: ['a', 'b'], shown: 'b' },
  { active: null, orgs: ['a', 'b'], shown: 'a' },
  { active: null, orgs: [], shown: 'default-org' },
]

test('the board is that of the organisation on screen, else of the first, else of the default one', async () => {
  for (const { active, orgs, shown } of boards) {
    const agentManager = {
      listOrgs: () => orgs.map((id) => ({ id })),
      snapshotOrgBoard: (orgId: string) => ({ orgId }),
    }
    const dependencies = { getAgentManager: () => agentManager, getActiveOrgId: () => active }
    assert.deepEqual(await createOrganisationBoardTool(dependencies).list_org_board(), { orgId: shown })
  }
})
