/** What the user has allowed or refused. An answer holds for one action on one element, for a minute. */
import { randomUUID } from 'node:crypto'
import type { BrowserConfirmationAnswer, ConfirmationActionType } from '../../../window-bridge/browser.ts'

/**
 * The limit itself still counts, for permissions and refusals alike: an answer given at 0 holds at
 * 60000 and is dropped at 60001.
 */
const VALID_MS = 60_000
const DEFAULT_CANCELLATION = 'User cancelled the confirmation request.'

export type ConfirmationToken = {
  id: string
  agentId: string
  targetFingerprint: string
  actionType: ConfirmationActionType
  reason: string
  issuedAt: number
  expiresAt: number
  consumed: boolean
}
type Action = { agentId: string; targetFingerprint: string; actionType?: string }
/**
 * agentId is kept beside the key because the key is one string, and clearing by agent has to find
 * its entries.
 */
type Cancellation = { ts: number; reason: string; agentId: string }

export class Confirmations {
  readonly #now: () => number
  #tokens: ConfirmationToken[] = []
  readonly #cancellations = new Map<string, Cancellation>()

  constructor(now: () => number) {
    this.#now = now
  }

  /**
   * The caller gets a copy, so changing its consumed flag does not touch the token that is kept
   * here.
   */
  issueConfirmationToken(answer: BrowserConfirmationAnswer): ConfirmationToken {
    this.#forgetOld()
    const { agentId = '', targetFingerprint = '', reason = 'confirmation_required' } = answer
    const issuedAt = this.#now()
    const token: ConfirmationToken = {
      id: randomUUID(),
      agentId,
      targetFingerprint,
      actionType: normalizeType(answer.actionType),
      reason,
      issuedAt,
      expiresAt: issuedAt + VALID_MS,
      consumed: false,
    }
    this.#tokens.push(token)
    // Permission replaces an earlier refusal of the same action; otherwise the next request would
    // still be reported as cancelled.
    this.#cancellations.delete(keyOf(token))
    return { ...token }
  }

  /** Answers whether the user has allowed this; the next time they are asked again. */
  consumeLatestConfirmation(action: Action): boolean {
    this.#forgetOld()
    // Spent and expired tokens have just been filtered out, so whatever matches is still valid. It
    // is only marked here, and the next #forgetOld removes it.
    const token = this.#tokens.findLast((token) => keyOf(token) === keyOf(action))
    if (token) token.consumed = true
    return token !== undefined
  }

  recordConfirmationCancellation(answer: BrowserConfirmationAnswer): void {
    const { agentId = '', targetFingerprint = '', actionType, reason = DEFAULT_CANCELLATION } = answer
    const key = keyOf({ agentId, targetFingerprint, actionType })
    // A second refusal of the same action overwrites the first, and its minute starts anew.
    this.#cancellations.set(key, { ts: this.#now(), reason, agentId })
  }

  /** Why the user has refused this, told once; null when they have not. */
  takeConfirmationCancellation(action: Action): string | null {
    this.#forgetOld()
    const cancellation = this.#cancellations.get(keyOf(action))
    this.#cancellations.delete(keyOf(action))
    return cancellation?.reason ?? null
  }

  clearConfirmationTokensForAgent(agentId: string): void {
    this.#tokens = this.#tokens.filter((token) => token.agentId !== agentId)
    // Deleting the current entry while going through a Map is allowed and skips none of the
    // others.
    for (const [key, cancellation] of this.#cancellations) {
      if (cancellation.agentId === agentId) this.#cancellations.delete(key)
    }
  }

  /**
   * There is no timer: old answers go when a token is issued or consumed, or a refusal is taken.
   * Those methods call this first, so that they never act on an expired answer.
   */
  #forgetOld() {
    const now = this.#now()
    this.#tokens = this.#tokens.filter(({ consumed, expiresAt }) => !consumed && now <= expiresAt)
    for (const [key, { ts }] of this.#cancellations) if (now - ts > VALID_MS) this.#cancellations.delete(key)
  }
}

/**
 * An array as JSON keeps the three parts apart whatever characters they contain, which simple
 * joining would not. Storing and looking up both go through here, so the keys agree.
 */
function keyOf({ agentId, actionType, targetFingerprint }: Action): string {
  return JSON.stringify([agentId, normalizeType(actionType), targetFingerprint])
}

/**
 * Whatever is not one of the two named types counts as a click, a missing type included. An answer
 * without a type therefore matches a click on the same element.
 */
function normalizeType(type: string | undefined): ConfirmationActionType {
  return type === 'type_with_submit' || type === 'press_enter' ? type : 'click'
}
