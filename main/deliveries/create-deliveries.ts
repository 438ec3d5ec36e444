/*
 * Builds the parts that store, review and route deliveries, and connects them to each other and to
 * the rest of the app. One delivery store is shared by review, output routing, composer and thread
 * functions, so all of them work on the same records. The order of construction follows the
 * dependencies: the store first, then the review chain, the review routing that uses it, and the
 * output routing that uses both. The agent manager is fetched only when a callback runs, so it
 * need not exist while this is being built.
 */
import { join } from 'node:path'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { reportRules } from '../agents/report-rules.ts'
import { resolveAgentWorkingDir } from '../agents/runtime/run/tools/agent-working-dir.ts'
import type { OrgPositions } from '../organisation/org-positions.ts'
import { DeliveryAttachments } from './attachments/delivery-attachments.ts'
import { DeliveryComposer } from './attachments/delivery-composer.ts'
import { DeliveryStore, type NewDelivery } from './delivery-store.ts'
import {
  buildDeliveryOutputStyle,
  buildDeliveryThreadReplyRule,
  cleanThreadReply,
  formatDeliveryThread,
} from './delivery-texts.ts'
import { OutputRouting } from './output-routing.ts'
import { ReviewChain } from './review-chain.ts'
import { ReviewRouting, type TellActivity } from './review-routing.ts'
import { listThreadWithForwarded } from './thread-history.ts'

/**
 * Stands in for an agent that is unknown, and for a configured color that is missing or empty.
 */
const USUAL_COLOR = '#9c9a92'

export type DeliverySurroundings = {
  locateFile: () => string
  locateAgentsFolder: () => string
  locateAttachmentsFolder: () => string
  orgChart: Pick<OrgPositions, 'getOrgGraphSnapshot' | 'resolveOrgRole'>
  /** Functions, because these need the deliveries in turn. */
  agentManager: () => AgentManager
  /**
   * Taken from the constructor of OutputRouting, so that a change of its needs shows up here as a
   * type error.
   */
  channels: ConstructorParameters<typeof OutputRouting>[0]['channels']
  subscriptions: ConstructorParameters<typeof OutputRouting>[0]['subscriptions']
  broadcastToWindows: PushToPages
  now: () => number
  log: (tag: string, message: string) => void
}

/** All that takes finished work from the agents to the user. */
export function createDeliveries(surroundings: DeliverySurroundings) {
  const { orgChart, agentManager, broadcastToWindows, now } = surroundings
  // Binds a tag, so that a part can log with the message alone. The result must be spread after
  // surroundings, whose own log takes the tag first; the other way round, messages would arrive as
  // tags.
  const logAs = (tag: string) => ({ log: (message: string) => surroundings.log(tag, message) })
  const deliveryStore = new DeliveryStore({
    ...surroundings,
    ...logAs('delivery-store'),
    // Looked up at each call, so a changed configuration counts at once. Null for an agent that
    // the manager does not know.
    locateWork(agentId) {
      const config = agentManager().agents.get(agentId)?.config
      const ownFolder = join(surroundings.locateAgentsFolder(), agentId, 'workspace')
      return config ? resolveAgentWorkingDir(config, ownFolder, logAs('delivery-store').log) : null
    },
  })
  const deliveryAttachments = new DeliveryAttachments({
    locateFolder: surroundings.locateAttachmentsFolder,
    now,
    ...logAs('attachment-storage'),
  })
  // Still tells of an agent that the manager no longer has: its id then serves as the name.
  const tellActivity: TellActivity = (agentId, type, content, activityIcons) => {
    const config = agentManager().agents.get(agentId)?.config
    broadcastToWindows('tarvio:agent-activity', {
      agentId,
      agentName: config?.name ?? agentId,
      color: config?.color || USUAL_COLOR,
      timestamp: now(),
      type,
      content,
      ...(activityIcons && { activityIcons: activityIcons as never }),
    })
  }
  const getOrgGraph = () => orgChart.getOrgGraphSnapshot()
  const tellUser = (agentId: string, content: string) => agentManager().tellUser(agentId, content)
  const reviewChain = new ReviewChain({ deliveryStore, getOrgGraph, tellActivity, tellUser, now })
  const reviewRouting = new ReviewRouting({
    ...surroundings,
    ...logAs('deliveries'),
    deliveryStore,
    reviewChain,
    resolveOrgRole: (agentId) => orgChart.resolveOrgRole(agentId),
    tellActivity,
  })
  const agentDeliveries = new OutputRouting({
    ...surroundings,
    ...logAs('deliveries'),
    deliveryStore,
    reviewRouting,
    getAgentConfig: (agentId) => agentManager().agents.get(agentId)?.config,
    // 0 when the agent has no active run or is unknown.
    getRunStart: (agentId) => agentManager().agents.get(agentId)?.queue.getActiveRun()?.startedAt ?? 0,
    tellActivity,
  })
  return {
    deliveryStore,
    reviewChain,
    reviewRouting,
    agentDeliveries,
    deliveryAttachments,
    deliveryComposer: new DeliveryComposer({ deliveryStore, deliveryAttachments, agentManager, ...logAs('main') }),
    deliveryTexts: {
      formatThread: (threadId: string) => formatDeliveryThread(listThreadWithForwarded(deliveryStore, threadId)),
      buildThreadReplyRule: (parent: { id: string; threadId: string }) =>
        buildDeliveryThreadReplyRule(parent, listThreadWithForwarded(deliveryStore, parent.threadId)),
      buildDeliveryOutputStyle,
    },
    deliveryThreads: {
      listByThreadId: (threadId: string) => deliveryStore.listByThreadId(threadId),
      // Drops the stored record, so callers get nothing back.
      appendReply: (reply: NewDelivery) => void deliveryStore.append(reply),
      cleanThreadReply(text: string, agent: AgentConfig, threadId: string) {
        // What the user wrote in this thread goes into the rules, because a question can let
        // through a line that would otherwise be removed: asked about a daemon, an agent may
        // report on it.
        const questions = deliveryStore.listByThreadId(threadId).filter(({ sender }) => sender === 'user')
        return cleanThreadReply(text, reportRules(agent, ...questions.map(({ content }) => content)))
      },
    },
  }
}
