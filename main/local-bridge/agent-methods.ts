/** How agents in programs of their own, and the main chat in a coding CLI, make and manage agents. */
import { oneLine } from '../../window-bridge/one-line.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import { askToDeleteAgent, withoutDeletion } from '../agents/agent-permissions.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { CHAIN_TOO_DEEP, MAX_CHAIN_DEPTH } from '../agents/manager/messaging/peer-messages.ts'
import {
  createPlannedAgent,
  noteOnUpdate,
  readCreationRequest,
  readUpdateRequest,
} from '../agents/manager/record/loose-requests.ts'
import { nextGeneration } from '../agents/manager/record/next-generation.ts'
import { planAgentCreation } from '../agents/manager/record/plan-agent-creation.ts'
import type { ApprovalSubject } from '../agents/runtime/run/approvals.ts'
import { requireAnswer } from '../agents/runtime/run/require-answer.ts'
import { MAIN_CHAT_MCP_IDENTITY } from '../cli/mcp-config.ts'
import { cutText } from '../cut-text.ts'
import { type AccountSubscriptions, STILL_AT_WORK } from '../deliveries/subscriptions/account-subscriptions.ts'
import { isExternalContext } from '../engine/index.ts'
import { AgentLookup } from '../engine/tools/index.ts'
import type { createOrganisation } from '../organisation/create-organisation.ts'
import { GENERAL_SECTION_ID } from '../organisation/sections.ts'
import { type BridgeMethod, bridgeMethod } from './bridge-method.ts'

const SHOWN_OUTPUT = 200
/** Some are whole prompts. */
const SHOWN_ROLE = 120
const NOT_FOUND = 'Agent not found. Provide a valid agent_name or agent_id.'

const MAIN_CHAT = MAIN_CHAT_MCP_IDENTITY.agentId
/**
 * Goes into the `error` field, by which the MCP server marks the call as failed, while `reply`
 * holds the reason.
 */
const NOT_DELIVERED = 'The message was not delivered.'
/** In place of a reply, the sender may read why there can be none. */
const REFUSAL =
  /^(Cannot deliver: (sender agent|teammate "|several teammates)|Cannot message "|You cannot send a message to yourself|Cross-organization messaging is restricted)/

export type AgentMethodDependencies = Pick<ReturnType<typeof createOrganisation>, 'orgBoard' | 'orgChart'> & {
  agentManager: AgentManager
  accountSubscriptions: Pick<AccountSubscriptions, 'waitForAgent'>
  /** The organisation in which the user has asked. */
  getActiveOrgId: () => string | null
  log: (message: string) => void
}

type Params = Record<string, unknown>

/**
 * Builds the agent methods around shared helpers. Each call passes through `method`, which waits
 * for the agents and turns exceptions into answers; the organisation and the caller are worked out
 * anew from the parameters of that call, so nothing about a caller is kept between calls.
 */
export function createAgentMethods(dependencies: AgentMethodDependencies) {
  const { agentManager, accountSubscriptions, orgBoard, orgChart, getActiveOrgId, log } = dependencies

  /** An agent works in its own organisation, whatever the user is looking at. */
  const getOrgId = (params: Params): string | null => {
    // An empty `orgId` counts as the default organisation too, hence `||`. Without a caller the
    // result may be null, when no organisation is active.
    const caller = findCaller(params, agentManager)
    return caller ? caller.orgId || DEFAULT_ORG_ID : getActiveOrgId()
  }
  // Made for each call, since the organisation in which names are looked up depends on who calls.
  const lookUp = (params: Params) => new AgentLookup({ agentManager, getActiveOrgId: () => getOrgId(params) })

  /** What the work throws is a sentence for the model. */
  const method =
    (work: (params: Params, gone?: AbortSignal) => Params | Promise<Params>): BridgeMethod =>
    async (params, gone) => {
      // The methods look agents up at once, so none may start before the manager has loaded them.
      await agentManager.whenLoaded()
      // The work gets the plain record instead of the `Parameters` that `bridgeMethod` makes,
      // since the readers of requests take it whole. A failure becomes `{ error }`, without the
      // `ok: false` that `refuse` would add.
      return bridgeMethod(
        () => work(isRecord(params) ? params : {}, gone),
        (error) => ({ error }),
      )(params)
    }

  /** An id that nobody has gives way to the name. */
  const requireAgent = (params: Params): AgentConfig => {
    // A value of the wrong type counts as empty, so that `||` goes on to the other spelling: with
    // `agent_id: 7` and `agentId: "a1"`, the id is "a1".
    const text = (name: string) => (isText(params[name]) ? params[name] : '')
    const name = text('agent_name') || text('agentName')
    const agent =
      agentManager.getAgentConfig(text('agent_id') || text('agentId')) ??
      (name ? lookUp(params).findByName(name) : undefined)
    if (!agent) throw new Error(NOT_FOUND)
    return agent
  }

  /** As the main chat does without a coding CLI. */
  const writeForUser = async (params: Params, gone?: AbortSignal) => {
    const id = lookUp(params).resolveAgentId({ agent_name: params['agent_name'] })
    if (id === null) return { error: 'Agent not found. See all agents with tarvio_list_agents.' }
    const { connector, accountId, threadKey } = params
    const context = { connector, accountId, threadKey }
    // The run learns of an outside conversation only when the context is a complete one. A request
    // from the desktop carries no origin.
    const origin = isExternalContext(context) && connector !== 'desktop' ? { externalContext: context } : {}
    // Changes while the run goes on, which is why the run gets the function `isAwaited` and not a
    // fixed value: somebody may wait at the start and no longer at the end.
    let isLate = params['wait_for_reply'] === false
    const isAwaited = () => !isLate && !gone?.aborted
    const message = params['message'] as string
    const run = agentManager.userMessages.messageAgent(id, message, { ...origin, isAwaited })
    // Also taken when the caller has gone already. Nobody awaits the run from here on, so its
    // failure must be caught, or it would be an unhandled rejection.
    if (!isAwaited()) {
      run.catch((error) => log(`[bridge] a message to ${id} failed: ${errorMessage(error)}`))
      return { message: 'Message delivered.' }
    }
    const result = await accountSubscriptions.waitForAgent(run, { agentId: id, task: message, ...origin })
    // null means that the waiting ended before the run did. From now on `isAwaited` answers false,
    // and the caller reads that the agent is still at work.
    isLate = result === null
    return { reply: result ? requireAnswer(result).output : STILL_AT_WORK, message: 'Message delivered.' }
  }

  return {
    agent_spawn: method(async (params) => {
      // An absent parent gives an empty text and an agent without one. A parent that is named but
      // not found ends the call, before anything is made.
      const reference = String(params['parentAgentId'] || '')
      const parent = reference ? lookUp(params).findByIdOrName(reference) : undefined
      if (reference && !parent) return { error: `Parent agent "${reference}" not found.` }
      // Planning comes before the search for a place and the creation, so that a bad request
      // leaves nothing behind. All errors go back in one text, for the model to mend them
      // together.
      const answer = planAgentCreation(readCreationRequest(params, parent?.id))
      if (!answer.ok) return { error: answer.errors.join(' '), missingConnectors: answer.missingConnectors }

      const { plan } = answer
      const caller = findCaller(params, agentManager)
      // An agent cannot hand on the right to delete: whatever the plan grants, it is taken out
      // when another agent is the maker. The main chat has no caller record, and its plan stays as
      // it is.
      if (caller) plan.permissions = withoutDeletion(plan.permissions)
      const orgId = getOrgId(params)
      const [hint, wanted] = [JSON.stringify(orgId), JSON.stringify(plan.departmentName)]
      log(`[bridge] agent_spawn: activeOrgIdHint=${hint} departmentName=${wanted}`)
      const place = orgBoard.findPlaceForNewAgent(plan.departmentName, orgId)
      // The generation counts from the agent that calls, not from the parent it names, and stays
      // undefined for the main chat.
      const maker = {
        orgId,
        spawnedByName: parent?.name ?? 'Tarvio CLI Brain',
        generation: caller && nextGeneration(caller),
        workspace: isRecord(params['workspace']) ? params['workspace'] : undefined,
        onFirstRunFailed() {}, // the agent's own record tells of it
      }
      const agent = await createPlannedAgent(plan, place, maker, agentManager)
      const { id: agentId, name, adapterType, model, schedule = 'one-time', permissions } = agent
      const { departmentName: department } = place
      const message = `Created agent "${name}" in ${department} and started its first run.`
      return { success: true, agentId, name, adapterType, model, schedule, department, permissions, message }
    }),

    agent_list: method((params) => {
      // With no organisation at all, the filter below lets every agent through. An agent without
      // an `orgId` is listed under the default one.
      const orgId = getOrgId(params)
      // Fetched once for the whole list and then asked for each agent.
      const findReporting = orgChart.lookUpReporting()
      const agents = agentManager
        .listAgents()
        .filter((agent) => !orgId || (agent.orgId ?? DEFAULT_ORG_ID) === orgId)
        .map((agent) => {
          const { id, name, status, model, adapterType, deliveryCount, tokensToday, tokenBudget, failCount } = agent
          const { isManager, superiorId, departmentName } = findReporting(agent)
          const { lastRunStatus, lastRunFinishedAt: endedAt } = agent
          // Used only where the org chart knows no department for the agent; if this is missing
          // too, the answer says null.
          const listedIn = agent.sectionId === GENERAL_SECTION_ID ? 'Unassigned' : agent.departmentName
          return {
            ...{ id, name, role: cutText(oneLine(agent.role), SHOWN_ROLE) },
            ...{ status, model, adapterType, schedule: agent.schedule ?? null },
            department: departmentName ?? listedIn ?? null,
            isManager,
            parentAgentId: superiorId ?? null,
            goal: agent.goal ?? null,
            createdAt: agent.createdAt ?? null,
            ...{ deliveryCount, tokensToday, tokenBudget, failCount },
            lastRun: endedAt ? `${lastRunStatus}, ${new Date(endedAt).toString()}` : null,
            lastOutput: agent.lastOutput ? cutText(agent.lastOutput, SHOWN_OUTPUT) : null,
          }
        })
      return agents.length > 0 ? { count: agents.length, agents } : { agents, summary: 'No agents in this org yet.' }
    }),

    agent_stop: method((params) => {
      const { id } = requireAgent(params)
      agentManager.stopAgent(id)
      return { success: true, message: `Agent "${id}" has been stopped.` }
    }),

    agent_delete: method(async (params) => {
      const agent = requireAgent(params)
      const { id, name } = agent
      // Deletion is final, so an agent found by its name must be the only one meant. The id found
      // is compared, not whether one was given: an unknown `agent_id` beside a known name also
      // ends up here.
      if (id !== params['agent_id'] && id !== params['agentId']) lookUp(params).requireOnlyOne(agent)
      // Must be awaited before the deletion, as the answer may depend on an approval. Any text
      // returned here stops it.
      const refusal = await refuseDeletion({ id, name }, params['caller_agent_id'], agentManager)
      if (refusal) return { error: refusal }
      agentManager.deleteAgent(id)
      return { success: true, message: `Agent "${id}" has been permanently deleted.` }
    }),

    agent_update: method((params) => {
      // The organisation of the agent that is changed, not of the caller: a new department must be
      // found where that agent works.
      const { id, orgId = DEFAULT_ORG_ID } = requireAgent(params)
      // The reader gets these two functions to turn names into ids: a reference to an agent into
      // its id, a department name into that of a section.
      const patch = readUpdateRequest(params, {
        findAgent: (reference) => lookUp(params).findByIdOrName(reference)?.id,
        ensureSection: (name) => orgBoard.findPlaceForNewAgent(name, orgId).sectionId,
      })
      if (Object.keys(patch).length === 0) {
        return { error: 'No updates provided. Specify at least one field to change.' }
      }
      // Lists what really differs. A patch may name fields and still change nothing, which is a
      // success and no error.
      const changed = agentManager.records.updateAgent(id, patch, findCaller(params, agentManager))
      const note = noteOnUpdate(patch, id, agentManager)
      if (changed.length === 0) return { success: true, message: `No changes needed.${note}` }
      return { success: true, changed, message: `Updated ${changed.join(', ')}.${note}` }
    }),

    agent_find_teammate: method(async ({ agent_id, task_description }) => {
      if (!isText(agent_id) || !agent_id) return { error: 'agent_id is required.' }
      // The main chat is not among the agents and so has no teammates to search.
      if (agent_id === MAIN_CHAT) return { error: 'You speak for the user: see all agents with tarvio_list_agents.' }
      const need = isText(task_description) ? task_description : ''
      const matches = await agentManager.teammateSearch.findBestTeammate(agent_id, need)
      return { matches, message: `Found ${matches.length} teammates.` }
    }),

    agent_message_teammate: method(async (params, gone) => {
      const { agent_id, agent_name, message, wait_for_reply } = params
      if (![agent_id, agent_name, message].every((value) => isText(value) && value !== '')) {
        return { error: 'agent_id, agent_name, and message are required.' }
      }
      // Must come before the chain is counted: the main chat writes as the user, through
      // `userMessages`, and not as a peer.
      if (agent_id === MAIN_CHAT) return writeForUser(params, gone)
      // Agents that answer each other's answers would never end.
      const run = agentManager.agents.get(agent_id as string)?.queue.getActiveRun()
      // Only a run that itself began with a peer message lengthens the chain: from depth 2 the
      // next message has 3, and a missing depth counts as 0 and gives 1. A run begun in any other
      // way starts again at 0.
      const chainDepth = run?.source === 'peer_message' ? (run.messageChainDepth ?? 0) + 1 : 0
      // A message at exactly the greatest depth still goes out; the next one is held back, and the
      // sender reads why.
      if (chainDepth > MAX_CHAIN_DEPTH) return { reply: CHAIN_TOO_DEEP, error: NOT_DELIVERED }
      const reply = await agentManager.peerMessages.deliverPeerMessage({
        senderId: agent_id as string,
        recipientName: agent_name as string,
        text: message as string,
        waitForReply: wait_for_reply !== false,
        chainDepth,
      })
      // A refused delivery comes back as text like any reply, and is told apart by how it begins.
      return REFUSAL.test(reply) ? { reply, error: NOT_DELIVERED } : { reply, message: 'Message delivered.' }
    }),
  }
}

/** Undefined for the main chat in a coding CLI. */
function findCaller({ caller_agent_id: id }: Params, { agents }: AgentManager): AgentConfig | undefined {
  return isText(id) ? agents.get(id)?.config : undefined
}

/** The main chat in a coding CLI is the user's own, and asks nobody. */
async function refuseDeletion(
  doomed: Pick<AgentConfig, 'id' | 'name'>,
  callerId: unknown,
  { agents }: AgentManager,
): Promise<string | null> {
  const caller = isText(callerId) ? agents.get(callerId) : undefined
  // null lets the deletion go ahead; a text is the reason against it.
  if (!caller) return null
  const { runtime, queue } = caller
  // Without a runtime there is no way to ask, which counts as a no.
  const ask = async (subject: ApprovalSubject) => (runtime ? runtime.requestApproval(subject) : 'not approved')
  const refusal = await askToDeleteAgent(caller, doomed, queue.getActiveRun(), ask)
  // The refusal is the end of a sentence, completed here with the agent's name. An empty result
  // passes through unchanged.
  return refusal && `Deletion of "${doomed.name}" ${refusal}.`
}
