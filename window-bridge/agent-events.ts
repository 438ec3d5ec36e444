/** What agents and channels tell each other inside the app. Most of it is kept, and the pages can look it up. */
import type { AuthorKind } from './channels.ts'

type Stamp = {
  id: string
  /** `user` when the user has written a channel's message. */
  fromAgentId: string
  timestamp: number
}

type ChannelMessageFields = {
  channelId: string
  channelName: string
  messageId: string
  authorKind: AuthorKind
  authorDisplayName: string
  parentMessageId: string | null
  content: string
}

export type AgentBusEventContent =
  | { type: 'task.completed'; taskId: string; result: string }
  | { type: 'task.failed'; taskId: string; error: string }
  | { type: 'help.needed'; description: string }
  | { type: 'data.available'; dataKey: string }
  | { type: 'escalation'; toAgentId: string; reason: string }
  | { type: 'direct.message'; toAgentId: string; content: string }
  | { type: 'department.broadcast'; departmentId: string; content: string }
  /** Addressed to an agent that the message mentions. */
  | ({ type: 'channel.message'; toAgentId: string } & ChannelMessageFields)
  /** Every message of a channel, for those who follow it. Never stored. */
  | ({ type: 'channel.message.observed' } & ChannelMessageFields)

export type AgentBusEvent = AgentBusEventContent & Stamp

export type AgentEventRequests = {
  'dori:agent-events-list': (limit?: number) => AgentBusEvent[] | { error: string }
  'dori:agent-events-history': (agentId: string, limit?: number) => AgentBusEvent[] | { error: string }
}
