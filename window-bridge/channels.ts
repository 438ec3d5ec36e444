/** The rooms in which the user and the agents talk, and what the pages ask and learn of them. Times are milliseconds. */

/** Stands for the user wherever an agent's id may stand: as a member, an author and a creator. */
export const USER_MEMBER_ID = 'user'
/** Takes the place of the organisation where a record has none. */
export const DEFAULT_ORG_ID = 'default-org'

/** The channels that follow the organisation chart: one of each organisation, and one of each division. */
export type ChannelSeedKind = 'main' | 'division'

export type Channel = {
  id: string
  name: string
  topic: string | null
  icon: string | null
  createdAt: number
  createdBy: string
  orgId: string | null
  divisionId: string | null
  seedKind: ChannelSeedKind | null
}

export type NewChannel = Pick<Channel, 'name' | 'createdBy'> &
  Partial<Pick<Channel, 'topic' | 'icon' | 'orgId' | 'divisionId' | 'seedKind'>> & { initialMemberAgentIds?: string[] }

/** An absent field keeps its value; null clears topic and icon, and keeps the name. */
export type ChannelPatch = { name?: string | null; topic?: string | null; icon?: string | null }

export type ChannelMember = { channelId: string; agentId: string; addedAt: number; addedBy: string }

export type AuthorKind = 'user' | 'agent'

export type ChannelMessage = {
  id: string
  channelId: string
  authorKind: AuthorKind
  authorId: string
  body: string
  createdAt: number
  /** The message that this one replies to. */
  parentMessageId: string | null
  editedAt: number | null
}

export type NewChannelMessage = Pick<ChannelMessage, 'channelId' | 'authorKind' | 'authorId' | 'body'> & {
  parentMessageId?: string | null
}

export type ChannelMessageSelection = {
  limit?: number
  /** The time of the oldest message that is known already. */
  beforeCreatedAt?: number
  topLevelOnly?: boolean
  newestFirst?: boolean
}

export type ChannelReaction = {
  id: string
  messageId: string
  authorKind: AuthorKind
  authorId: string
  emoji: string
  createdAt: number
}

export type ChannelLastMessage = { channelId: string; lastMessageAt: number }

// ---- deliberations: the agents of a channel decide something together

export type DeliberationStatus = 'active' | 'paused' | 'concluding' | 'concluded' | 'closed' | 'expired'
export type DeliberationPosition = 'open' | 'support' | 'stand_aside' | 'block'

export type ParticipantPosition = {
  position: DeliberationPosition
  blockingIssue: string | null
  messageId: string | null
  updatedAt: number
}

export type ConsensusState = {
  /** Ids of agents. */
  participants: string[]
  /** By agent. */
  positions: Record<string, ParticipantPosition>
  turnCount: number
  lastScheduledAt: number | null
  pausedReason?: string
}

export type DeliberationSession = {
  id: string
  channelId: string
  rootMessageId: string
  goal: string
  status: DeliberationStatus
  round: number
  createdAt: number
  updatedAt: number
  expiresAt: number
  conclusionMessageId: string | null
  consensusState: ConsensusState
}

export type DeliberationTurnKind =
  'seed' | 'stance' | 'evidence' | 'challenge' | 'reply' | 'vote' | 'conclusion' | 'status'

export type DeliberationTurn = {
  id: string
  sessionId: string
  agentId: string
  messageId: string | null
  kind: DeliberationTurnKind
  position: DeliberationPosition | null
  blockingIssue: string | null
  createdAt: number
}

export type DeliberationSelection = { limit?: number; includeClosed?: boolean }

// ---- what the user has read

/** Until when the user has read each channel, and each chat with an agent. What is missing was never read. */
export type ChatReadState = { channels: Record<string, number>; dms: Record<string, number> }

export type ChannelDeletion = { ok: true } | { ok: false; reason: 'protected' | 'error'; detail: string }

export type ChannelRequests = {
  'tarvio:channels-create': (channel: NewChannel) => Channel
  'tarvio:channels-list': () => Channel[]
  'tarvio:channels-list-for-agent': (agentId: string) => Channel[]
  'tarvio:channels-get': (channelId: string) => Channel | null
  'tarvio:channels-update': (channelId: string, patch: ChannelPatch) => Channel | null
  'tarvio:channels-delete': (channelId: string, options?: { force?: boolean }) => ChannelDeletion
  'tarvio:channels-add-member': (channelId: string, agentId: string, addedBy: string) => ChannelMember | null
  'tarvio:channels-remove-member': (channelId: string, agentId: string) => void
  'tarvio:channels-list-members': (channelId: string) => ChannelMember[]
  'tarvio:channels-post-message': (message: {
    channelId: string
    body: string
    parentMessageId?: string | null
  }) => ChannelMessage
  'tarvio:channels-list-messages': (channelId: string, selection?: ChannelMessageSelection) => ChannelMessage[]
  /** Direct replies, the oldest first. */
  'tarvio:channels-list-thread': (parentMessageId: string) => ChannelMessage[]
  'tarvio:channels-edit-message': (messageId: string, body: string) => ChannelMessage | null
  'tarvio:channels-delete-message': (messageId: string) => void
  'tarvio:channels-add-reaction': (reaction: { messageId: string; emoji: string }) => ChannelReaction
  /** Only ever removes the user's own, whatever the author's id says. */
  'tarvio:channels-remove-reaction': (messageId: string, authorId: string, emoji: string) => void
  'tarvio:channels-list-reactions': (messageId: string) => ChannelReaction[]
  'tarvio:channels-list-channel-reactions': (channelId: string) => ChannelReaction[]
  /** Of messages that the user has not written. */
  'tarvio:channels-list-last-message-timestamps': () => ChannelLastMessage[]
  'tarvio:channels-list-deliberations': (channelId: string, selection?: DeliberationSelection) => DeliberationSession[]
  'tarvio:channels-pause-deliberation': (sessionId: string) => DeliberationSession | null
  'tarvio:channels-resume-deliberation': (sessionId: string) => DeliberationSession | null
  'tarvio:channels-close-deliberation': (sessionId: string) => DeliberationSession | null
  'chat:read-state-get': () => ChatReadState
  /** Without a time, everything until now has been read. */
  'chat:read-state-mark-channel': (channelId: string, time?: number) => ChatReadState
  'chat:read-state-mark-dm': (agentId: string, time?: number) => ChatReadState
}

export type ChannelPushes = {
  'channel:created': [channel: Channel]
  'channel:updated': [channel: Channel]
  'channel:deleted': [channel: { channelId: string }]
  'channel:member-added': [member: ChannelMember]
  'channel:member-removed': [member: { channelId: string; agentId: string }]
  'channel:message-posted': [message: ChannelMessage]
  'channel:message-edited': [message: ChannelMessage]
  'channel:message-deleted': [message: { channelId: string; messageId: string }]
  'channel:reaction-added': [reaction: ChannelReaction]
  'channel:reaction-removed': [reaction: { channelId: string; messageId: string; authorId: string; emoji: string }]
  /** Can arrive before the message in which the deliberation is rooted. */
  'channel:deliberation-updated': [session: DeliberationSession]
  'chat:read-state-changed': [state: ChatReadState]
}
