/*
 * Puts the agents page together and gives its parts the stores of one visit through a context. The
 * frame joins the live agents with the departments, works out where each agent belongs, then
 * narrows them to the rows of one page by the state of the list. Table and drawer get those same
 * rows, while folders are made from the unfiltered agents. Requests from elsewhere to edit an
 * agent come in through the navigation store and end in the list store.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { EmptyState, icons, ScrollArea } from '../kit/index.ts'
import { useTarvioAgents } from '../org/index.ts'
import { openAgentsPage, useDepartmentStore, useLocalModels, useNavigationStore } from '../stores.ts'
import { ActionDialogs } from './actions/action-dialogs.tsx'
import { AgentsPageContext, useAgentsPage } from './agents-page-context.ts'
import { AgentDetails } from './drawer/agent-details.tsx'
import { GitHubImportDialog } from './import/github-import-dialog.tsx'
import { ReimportDialogs } from './import/reimport-dialogs.tsx'
import { findDepartments, makeFolders, matchingAgents, pageOf } from './list/agent-list-view.ts'
import { AgentTable } from './list/agent-table.tsx'
import { DivisionFolder } from './list/division-folder.tsx'
import { ListBar } from './list/list-bar.tsx'
import { ListFooter } from './list/list-footer.tsx'
import { PageNotices } from './page-notices.tsx'
import { SkillDialogs } from './skills/skill-dialogs.tsx'
import { UnreadableAgents } from './unreadable-agents.tsx'
import './agents.css'

/** The agents of the organisation: how each is doing, what it does, when it runs and what it can. */
export function Agents() {
  // The function itself is passed, so React calls it for the first render and keeps the result:
  // later renders share the same stores, and a new mount gets new ones.
  const [page] = useState(openAgentsPage)
  // What followReadStates returns goes back to React as the cleanup of this effect.
  useEffect(() => page.useList.getState().followReadStates(), [page])
  useEffect(() => {
    const { localModels, fetchLocalModels } = useLocalModels.getState()
    // Asks only while no models are known, so coming back to the page does not fetch them again.
    if (localModels.length === 0) void fetchLocalModels()
    void useDepartmentStore.getState().refreshOrgs() // the chat may have made another, to which agents can move
  }, [])
  return (
    <AgentsPageContext value={page}>
      <EditorRequests />
      <UnreadableAgents />
      <AgentsFrame />
      <PageNotices />
    </AgentsPageContext>
  )
}

/** Other pages ask here to edit an agent. */
function EditorRequests() {
  const { useList } = useAgentsPage()
  const requestedId = useNavigationStore((state) => state.pendingAgentEditorId)
  useEffect(() => {
    if (!requestedId) return
    useList.getState().findAndOpen(requestedId)
    // Clears the request once it is served. Otherwise the next visit would open the same agent
    // again, and a second request for the same id would change nothing and so go unnoticed.
    useNavigationStore.getState().setPendingAgentEditorId(null)
  }, [requestedId, useList])
  return null
}

function AgentsFrame() {
  const { useList } = useAgentsPage()
  const { agents, loading } = useTarvioAgents()
  const departments = useDepartmentStore((state) => state.departments)
  const divisions = useDepartmentStore((state) => state.divisions)
  const owner = useDepartmentStore(({ orgs, activeOrgId }) => orgs.find(({ id }) => id === activeOrgId))
  const departmentOf = useMemo(() => {
    // Puts the organisation in the form of a department, so that the agent who owns it finds a
    // place as its manager. Without an active organisation the list is empty; without an owner
    // agent the manager is null.
    const company = owner ? [{ id: owner.id, name: owner.name, managerId: owner.ownerAgentId ?? null }] : []
    return findDepartments(departments, [...company, ...divisions])
  }, [departments, divisions, owner])
  const folders = useMemo(() => makeFolders(agents, departments, departmentOf), [agents, departments, departmentOf])
  // The selector builds a new object each time, so the fields have to be compared one by one; by
  // identity each result would count as a change.
  const list = useList(
    useShallow(({ searchQuery, filterDept, pageSize, currentPage, turnedTo }) => ({
      searchQuery,
      filterDept,
      pageSize,
      currentPage,
      turnedTo,
    })),
  )
  // Waits for loading to end, or a list that has not arrived would be called empty. It stands
  // below the hooks because they must run in every render.
  if (!loading && agents.length === 0) {
    return <EmptyState icon={icons.quick} title="No agents" hint='Say "create an agent that..." in the main chat' />
  }
  const matching = matchingAgents(agents, departmentOf, list)
  // The footer shows the page that pageOf settles on, not currentPage as stored.
  const { page, pageCount, rows } = pageOf(matching, list)
  return (
    <div className="agents">
      <ScrollArea className="agent-folders" axis="horizontal" hideBar role="group" aria-label="Departments">
        {folders.map((folder) => (
          <DivisionFolder key={folder.id} folder={folder} />
        ))}
      </ScrollArea>
      <ListBar />
      <AgentTable rows={rows} departmentOf={departmentOf} hasAgents={agents.length > 0} />
      <ListFooter page={page} pageCount={pageCount} />
      <AgentDetails rows={rows} departmentOf={departmentOf} />
      <SkillDialogs />
      <ActionDialogs />
      <GitHubImportDialog />
      <ReimportDialogs />
    </div>
  )
}
