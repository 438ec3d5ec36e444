import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useDepartmentStore } from '../../stores.ts'
import { useTarvioAgents } from '../use-tarvio-agents.ts'
import { buildOrgBoardData, type OrgBoardData } from './board-model.ts'

export function useOrgBoardData(): OrgBoardData {
  const { agents } = useTarvioAgents()
  const chart = useDepartmentStore(
    useShallow(({ orgs, activeOrgId, divisions, departments }) => ({ orgs, activeOrgId, divisions, departments })),
  )
  return useMemo(() => buildOrgBoardData({ ...chart, agents }), [chart, agents])
}
