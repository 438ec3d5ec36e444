/** The user wants to hear when an agent has finished work, in the app or in a conversation outside of it. */
export type SubscriptionMode = 'once' | 'always' | 'when_important'

export type Subscription = {
  id: string
  agentId: string
  /** What the user has asked for, in the user's words. */
  userIntent: string
  mode: SubscriptionMode
  connector: 'telegram' | 'whatsapp' | 'slack' | 'desktop'
  accountId: string
  threadKey: string
  /** The message that asked. */
  sourceMessageId?: string
  createdAt: number
  firesCount: number
  /** When the user was last told, or there was news that was not worth telling. */
  lastFiredAt?: number
  lastError?: string
  lastErrorAt?: number
  active: boolean
}

type AgentChoice = { agentId?: string; agentName?: string; agent_name?: string }
type SubscriptionChoice = { subscriptionId?: string; subscription_id?: string; agentName?: string; agent_name?: string }

export type CreatedSubscription =
  { ok: true; id: string; mode: SubscriptionMode; agentName: string } | { ok: false; error: string }

export type SubscriptionRequests = {
  'dori:subscriptions:list': (filter?: AgentChoice) => Subscription[]
  'dori:subscriptions:create': (subscription?: Record<string, unknown>) => CreatedSubscription
  /** By its id, or all of an agent. */
  'dori:subscriptions:cancel': (choice: string | SubscriptionChoice) => boolean
}
