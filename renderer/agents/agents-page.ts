/** What the Agents page knows and does. Each visit has stores of its own, so that all is forgotten when the user leaves. */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { AgentFeedStore } from '../org/agent-feed.ts'
import type { DepartmentStore } from '../org/department-store.ts'
import { createAgentActions } from './actions/agent-actions.ts'
import { createAgentDrafts } from './editor/agent-drafts.ts'
import { createGitHubImport } from './import/github-import.ts'
import { createReimport } from './import/reimport.ts'
import { createAgentList } from './list/agent-list.ts'
import { createNotices } from './notices.ts'
import { type AgentRef, createAgentSkills } from './skills/agent-skills.ts'

/**
 * Four seconds, handed to tell with each error of the skill store.
 */
const FAILURE_MS = 4_000

type Dependencies = {
  bridge: TarvioBridge
  feed: AgentFeedStore
  departments: DepartmentStore
  /** Closes the dashboard. */
  askMainChat: (prompt: string) => void
  writeClipboard: (text: string) => Promise<void>
  now: () => number
}

export type AgentsPage = ReturnType<typeof createAgentsPage>

/**
 * Each call builds a new set of stores that know each other only through the functions passed in
 * here. The notices store has to come first, because its tell and clear are handed to stores below
 * it.
 */
export function createAgentsPage(dependencies: Dependencies) {
  const { bridge, feed, departments, askMainChat, writeClipboard, now } = dependencies
  // Both look into the feed at the moment they are called, so a store that keeps them still sees
  // the agents of a later refresh.
  const refreshAgents = () => feed.getState().refresh()
  const findAgent = (agentId: string) => feed.getState().agents.find(({ id }) => id === agentId)
  const useNotices = createNotices()
  const { tell, clear: clearNotice } = useNotices.getState()

  const useList = createAgentList({ bridge, refreshAgents, now })
  const useDrafts = createAgentDrafts({ bridge, findAgent, refreshAgents })
  const useSkills = createAgentSkills({ bridge, tellError: (text) => tell('skill', text, FAILURE_MS, 'error') })
  const useActions = createAgentActions({
    bridge,
    writeClipboard,
    refreshAgents,
    refreshChart: () => departments.getState().refresh(),
    // Does nothing unless this very agent's drawer is open: with 'a' expanded, a call for 'b'
    // leaves it alone.
    closeDrawerOf: (agentId) => {
      if (useList.getState().expandedAgent === agentId) useList.getState().closeDrawer()
    },
    tell,
  })

  // Searches divisions and departments alike, as they are at the time of the call.
  const isSectionShown = (sectionId: string) => {
    const { divisions, departments: shown } = departments.getState()
    return [...divisions, ...shown].some(({ id }) => id === sectionId)
  }
  const useImport = createGitHubImport({ bridge, isSectionShown, refreshAgents, tell })
  const useReimport = createReimport({ bridge, findAgent, refreshAgents, tell, clearNotice })

  return {
    useList,
    useDrafts,
    useSkills,
    useActions,
    useImport,
    useReimport,
    useNotices,
    // The feed holds the agent itself too, so only a second match, compared without regard to
    // case, makes the name ambiguous and adds the id. With two agents called Ann, the prompt for b
    // ends in "Ann (agent_id b)".
    createSkillWithAI({ id, name }: AgentRef) {
      useList.getState().closeDrawer()
      const namesakes = feed.getState().agents.filter((agent) => agent.name.toLowerCase() === name.toLowerCase())
      askMainChat(`Make a skill SOP for ${name}${namesakes.length > 1 ? ` (agent_id ${id})` : ''}`)
    },
    /** Of the open drawer. */
    recentChangesPanel: { current: null as HTMLElement | null },
  }
}
