/*
 * Joins the store's chart and the agents into the data that the board draws. Unchanged inputs give
 * the same result again; after a change, the new result is merged with the last one.
 */
import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { keepUnchangedParts } from '../../state/keep-unchanged.ts'
import { useDepartmentStore } from '../../stores.ts'
import { useTarvioAgents } from '../use-tarvio-agents.ts'
import { buildOrgBoardData, type OrgBoardData, type OrgBoardInput } from './board-model.ts'

export function useOrgBoardData(): OrgBoardData {
  const { agents } = useTarvioAgents()
  // The selector returns a new object each time. Comparing its four fields keeps the old one, and
  // with it the memo below.
  const chart = useDepartmentStore(
    useShallow(({ orgs, activeOrgId, divisions, departments }) => ({ orgs, activeOrgId, divisions, departments })),
  )
  const [build] = useState(createBuilder)
  return useMemo(() => build({ ...chart, agents }), [build, chart, agents])
}

/** Of a thousand cards, a change concerns few. */
function createBuilder() {
  // Lives in the closure, so each mounted board compares with its own last result.
  let last: OrgBoardData | null = null
  return (input: OrgBoardInput): OrgBoardData => {
    const next = buildOrgBoardData(input)
    last = last ? keepUnchangedParts(last, next) : next
    return last
  }
}
