import { SearchField } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

export function ListBar() {
  const { useList } = useAgentsPage()
  const searchQuery = useList((state) => state.searchQuery)
  return (
    <div className="agent-bar">
      <SearchField value={searchQuery} onChange={useList.getState().search} placeholder="Search agents…" />
    </div>
  )
}
