/** What the runs and records of the agents need of the organisation: its chart, its departments and what is delivered. */
import type { OrgPosition, SeatRef } from '../../../window-bridge/org-positions.ts'
import type { SectionMcpServer } from '../../../window-bridge/organisation.ts'
import type { AgentConfig } from '../agent-config.ts'
import type { ActivityIcon } from '../runtime/run/activity-icons.ts'
import type { Delivery, OrgAwareness } from '../runtime/run/reviews.ts'
import type { AgentRunResult } from '../runtime/run/run-options.ts'
import type { RunSource } from '../runtime/run-source.ts'
import type { RunTaskOptions } from './pipeline/run-task-options.ts'
import type { RunJob } from './queue/run-job.ts'

/** What the pages call a department or division; `divisionId` and `sectionId` of an agent often hold the same id. */
export type AgentSection = {
  id: string
  name: string
  agentIds: string[]
  powerups?: { mcpServers?: SectionMcpServer[] }
}

export interface AgentSections {
  /** Before the agents are loaded: the chart of an account that has none yet, or an older one. */
  migrateOrgChart(): void
  migrateOrgBoardTemplate(): void
  loadSections(): void
  loadBoardConfig(): void
  /** Makes it where it is missing. */
  ensureGeneralSection(): AgentSection
  listOrganisationIds(): string[]
  /** Undefined when no section has the id. */
  getSection(sectionId: string): AgentSection | undefined
  /** The section here that is the same as one on another of the user's devices. */
  findCounterpart(sectionId: string): AgentSection | undefined
  /** The first with this name, whatever its case. Makes one where there is none. */
  ensureSection(name: string): AgentSection
  /** The one that the agent names, else the first that lists it. */
  getSectionForAgent(agentId: string): AgentSection | null
  /** The first that lists the agent, whatever the agent names. */
  findSectionListing(agentId: string): AgentSection | undefined
  /** Enters an agent in the section, department and board column where it belongs, or moves it there. */
  placeAgent(config: AgentConfig, options?: { leavesSeat?: boolean }): void
  /** Once all agents are loaded: each is listed where it belongs. */
  syncSectionMembership(): void
  /** Takes a deleted agent out of all sections and columns. */
  removeAgent(agentId: string): void
  isAgentInAnyManagerSeat(agentId: string): boolean
}

/** `divisionId` is absent for a section that stands for none. */
export type NewAgentPlace = { sectionId: string; divisionId?: string; departmentName: string }

export interface AgentPlaces {
  /** Where an agent goes whose maker has only named its department. Makes the place where there is none. */
  findPlaceForNewAgent(departmentName: string, orgId: string | null): NewAgentPlace
}

export interface AgentDeliveries {
  countByAgent(agentId: string): number
  /** Of its newest deliveries, archived ones included. */
  listRecentContents(agentId: string, limit: number): string[]
  /** Makes of an output what it is to become: a post, a delivery, a notification or nothing. */
  routeCompletedAgentOutput(
    config: AgentConfig,
    task: string,
    output: string,
    options: RunTaskOptions,
    activityIcons?: ActivityIcon[],
  ): Promise<void>
  /** Tells those who wait for the agent's work why there is none. */
  tellUnfinishedRun(agentId: string, source: RunSource, reason: string): void
  /** The same for an answer that nobody has waited for, unless the agent has delivered it by itself. */
  tellLateAnswer(agentId: string, task: string, answer: string, askedAt: number): void
  /** Asks once more where the reviewer has ended without a word on the delivery. `result` is null for a run that was not done. */
  ensureReviewRequestMadeDecision(agentId: string, job: RunJob, result: AgentRunResult | null): Promise<void>
  /** Before an agent is deleted: what waits for its review is left to the user. */
  handOverReviews(agentId: string): Promise<void>
  /** Tells those who have asked to hear of the agent's deliveries. */
  dispatchDeliverySubscriptions(delivery: Delivery, reason: string): Promise<void>
  /** The result of a task that its owner has accepted. */
  publishAcceptedTaskDelivery(agentId: string, taskId: string): Promise<void>
}

/** `reportsTo` counts for whom it turns to, `submitsTo` for who reviews its work. */
export type AgentPlace = OrgPosition & { reportsTo: SeatRef | null }

export interface OrgChart extends OrgAwareness {
  /** null for an agent without a seat. */
  getCanonicalAwareness(agentId: string): AgentPlace | null
  /** What an agent is told of its place, also when it has none. */
  buildPositionSection(agentId: string): string
}

/** What was said in the thread of a delivery. */
export interface DeliveryThreads {
  listByThreadId(threadId: string): { id: string; sender: 'user' | 'agent'; timestamp: number }[]
  appendReply(reply: {
    agentId: string
    agentName: string
    color: string
    content: string
    parentDeliveryId: string
    threadId: string
    sender: 'agent'
    orgId: string
  }): void
  cleanThreadReply(text: string, agent: AgentConfig, threadId: string): string
}
