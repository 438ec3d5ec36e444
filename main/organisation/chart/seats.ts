/** The seats of the chart, from the Executive down to the managers of departments. An agent holds one at most. */
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import type { Chart } from './apply-org-template.ts'

export type Seat =
  | { scope: 'org' | 'division' | 'department'; scopeId: string }
  | { scope: 'lead'; scopeId: 'strategy' | 'delivery'; orgId: string }

export type SeatPlace = { orgId: string; divisionId?: string; departmentId?: string }
export type SeatChange = { chart: Chart; clearedSeats: number; agentsRemovedFromWorkerLists: number }

export function findSeatHolder(chart: Chart, seat: Seat): string | null {
  const { record, field } = locateSeat(chart, seat)
  return (record as Record<string, string | null | undefined>)[field] ?? null
}

/** Who gets a seat loses any other one, and is no worker any more. null empties the seat. The given chart stays as it is. */
export function assignSeat(given: Chart, seat: Seat, agentId: string | null): SeatChange {
  const chart = structuredClone(given)
  const { record, field } = locateSeat(chart, seat)
  const left = agentId === null ? { clearedSeats: 0, agentsRemovedFromWorkerLists: 0 } : leaveChart(chart, agentId)
  Object.assign(record, { [field]: agentId })
  return { chart, ...left }
}

export function isAgentInAnyManagerSeat(agentId: string, chart: Chart): boolean {
  return listSeats(chart).some(([record, field]) => record[field] === agentId)
}

/** Where each agent has its seat: those of a whole organisation are in no division, and that of a division in no department. */
export function mapHoldersToPlaces(chart: Chart): Map<unknown, SeatPlace> {
  return new Map(listSeats(chart).map(([record, field]) => [record[field], findPlaceOfSeat(record, field)]))
}

function findPlaceOfSeat(record: SeatRecord, field: string): SeatPlace {
  const { id, orgId = DEFAULT_ORG_ID, divisionId } = record as { id: string; orgId?: string; divisionId?: string }
  if (field !== 'managerId') return { orgId: id }
  return divisionId ? { orgId, divisionId, departmentId: id } : { orgId, divisionId: id }
}

/** Changes the chart that it is given. */
export function emptySeatsOf(chart: Chart, agentId: string): number {
  const held = listSeats(chart).filter(([record, field]) => record[field] === agentId)
  for (const [record, field] of held) record[field] = null
  return held.length
}

function leaveChart(chart: Chart, agentId: string) {
  const clearedSeats = emptySeatsOf(chart, agentId)
  const departments = chart.departments.filter(({ agentIds }) => agentIds?.includes(agentId))
  for (const department of departments) department.agentIds = department.agentIds?.filter((id) => id !== agentId) ?? []
  return { clearedSeats, agentsRemovedFromWorkerLists: departments.length }
}

type SeatRecord = Record<string, unknown>

function listSeats({ orgs, divisions, departments }: Chart): [record: SeatRecord, field: string][] {
  return [
    ...orgs.flatMap((org): [SeatRecord, string][] =>
      ['ownerAgentId', 'strategyLeadAgentId', 'deliveryLeadAgentId'].map((field) => [org, field]),
    ),
    ...[...divisions, ...departments].map((unit): [SeatRecord, string] => [unit, 'managerId']),
  ]
}

function locateSeat({ orgs, divisions, departments }: Chart, seat: Seat): { record: object; field: string } {
  const find = <Item extends { id: string }>(items: Item[], id: string, kind: string): Item => {
    const record = items.find((item) => item.id === id)
    if (!record) throw new Error(`${kind} "${id}" not found`)
    return record
  }
  switch (seat.scope) {
    case 'org':
      return { record: find(orgs, seat.scopeId, 'Org'), field: 'ownerAgentId' }
    case 'lead':
      return { record: find(orgs, seat.orgId, 'Org'), field: `${seat.scopeId}LeadAgentId` }
    case 'division':
      return { record: find(divisions, seat.scopeId, 'Division'), field: 'managerId' }
    case 'department':
      return { record: find(departments, seat.scopeId, 'Department'), field: 'managerId' }
  }
}
