/*
 * Builds the services around the organisation chart and wires them to each other, then hands them
 * out in one object. The order of construction follows the dependencies: the chart's files come
 * first, then the shared services, then placement, seats, operations and the board by names, each
 * of which is given the earlier ones it needs. Folders are passed as functions rather than paths,
 * so `locate` is asked whenever a service wants its folder.
 */
import { AgentBoard } from './agent-board.ts'
import { AgentPlacement } from './agent-placement.ts'
import { OrgFiles } from './chart/org-files.ts'
import type { ChartServices } from './chart-services.ts'
import { DepartmentRegistry } from './department-registry.ts'
import { ManagerSeats } from './manager-seats.ts'
import { OrgBoard } from './org-board.ts'
import { OrgChartOperations } from './org-chart-operations.ts'
import { OrgPositions } from './org-positions.ts'
import { Sections } from './sections.ts'

type Surroundings = Pick<ChartServices, 'agentManager' | 'channelSeeder' | 'organisationMemories' | 'now' | 'log'> & {
  /** Leads to a file or folder of the mounted account. */
  locate: (folder?: string) => string
}

/** All that knows where the agents belong. */
export function createOrganisation({ locate, ...surroundings }: Surroundings) {
  const common = { ...surroundings, locateAgentsFolder: () => locate('agents') }
  const orgFiles = new OrgFiles({ ...common, locateFolder: () => locate('org') })
  // The same instances go to all that is built below, so whatever state a service holds is shared
  // by them.
  const services: ChartServices = {
    ...common,
    orgFiles,
    sections: new Sections({ ...common, orgFiles }),
    agentBoard: new AgentBoard(common),
    departmentRegistry: new DepartmentRegistry({ ...common, locateFolder: () => locate('departments') }),
    locateAccountFolder: () => locate(),
  }
  // Seats, operations and the board by names work on this one placement, which callers get as
  // `agentSections`.
  const placement = new AgentPlacement(services)
  const managerSeats = new ManagerSeats({ ...services, placement })
  const orgChartOperations = new OrgChartOperations({ ...services, placement, managerSeats })
  const orgBoard = new OrgBoard({ ...services, placement, managerSeats, orgChartOperations })
  const { sections, agentBoard, departmentRegistry } = services
  const orgChart = new OrgPositions(services)
  return {
    departmentRegistry,
    orgFiles,
    sections,
    agentBoard,
    agentSections: placement,
    managerSeats,
    orgChart,
    orgChartOperations,
    orgBoard,
  }
}
