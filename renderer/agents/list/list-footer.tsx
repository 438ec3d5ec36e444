/*
 * Lets the user choose how many agents a page holds and move between pages. The page shown comes
 * in as a prop, already fitted to the number of matches, while the size is read from the store.
 */
import { PageNumbers, SelectField } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

const PAGE_SIZES = [10, 25, 50, 100]

export function ListFooter({ page, pageCount }: { page: number; pageCount: number }) {
  const { useList } = useAgentsPage()
  const pageSize = useList((state) => state.pageSize)
  // A select element gives its value as a string, so it is made a number before pageOf calculates
  // with it. A new size also returns to page 1.
  const { setPageSize, turnTo } = useList.getState()
  return (
    <footer className="agent-list-footer">
      Show
      <SelectField
        look="bar"
        label="Agents per page"
        value={pageSize}
        onChange={(event) => setPageSize(Number(event.target.value))}
      >
        {PAGE_SIZES.map((size) => (
          <option key={size}>{size}</option>
        ))}
      </SelectField>
      <span>agents per page</span>
      <PageNumbers page={page} pageCount={pageCount} onChange={turnTo} />
    </footer>
  )
}
