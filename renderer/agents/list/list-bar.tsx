/*
 * Offers the search field and the import button above the list. Typed text goes straight into the
 * list store, which returns to the first page, and the button starts the import from GitHub in the
 * import store.
 */
import { Button, icons, SearchField } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

export function ListBar() {
  const { useList, useImport } = useAgentsPage()
  const searchQuery = useList((state) => state.searchQuery)
  return (
    <div className="agent-bar">
      <SearchField value={searchQuery} onChange={useList.getState().search} placeholder="Search agents…" />
      <Button
        icon={icons.gitHub}
        title="Import an agent from a GitHub repository (pulls SKILL.md + SOP files)"
        onClick={() => void useImport.getState().openGitHubImport()}
      >
        Import
      </Button>
    </div>
  )
}
