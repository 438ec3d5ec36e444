/** How often an agent may act in a channel: two agents that answer each other would otherwise never stop. */

const WINDOW_MS = 60_000
const MAX_ACTIONS = { post: 6, reaction: 20 }

export type ChannelActionKind = keyof typeof MAX_ACTIONS
type LimitCheck = { ok: true } | { ok: false; retryAfterMs: number; limit: number }

export class ActionLimits {
  readonly #now: () => number
  /** When each agent acted in each channel, the oldest first. */
  readonly #times = new Map<string, number[]>()

  constructor(now: () => number) {
    this.#now = now
  }

  checkChannelActionRateLimit(agentId: string, channelId: string, kind: ChannelActionKind): LimitCheck {
    const now = this.#now()
    const key = keyOf(agentId, channelId, kind)
    // The clock may have been set back since.
    const recent = (this.#times.get(key) ?? []).filter((time) => Math.abs(now - time) < WINDOW_MS)
    this.#times.set(key, recent)
    const limit = MAX_ACTIONS[kind]
    if (recent.length < limit) return { ok: true }
    return { ok: false, retryAfterMs: Math.max(1, WINDOW_MS - (now - recent[0]!)), limit }
  }

  recordChannelAction(agentId: string, channelId: string, kind: ChannelActionKind): void {
    const key = keyOf(agentId, channelId, kind)
    this.#times.set(key, [...(this.#times.get(key) ?? []), this.#now()])
  }
}

function keyOf(agentId: string, channelId: string, kind: ChannelActionKind) {
  return `${agentId}::${channelId}::${kind}`
}
