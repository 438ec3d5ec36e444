/** Stands before each click and each Enter of an agent: what can't be taken back waits until the user allows it. */
import type { BrowserConfirmationRequest, ConfirmationActionType } from '../../../window-bridge/browser.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { cutText } from '../../cut-text.ts'
import { type BrowserToolResult, fail, madeProgress } from './action-result.ts'
import type { Confirmations } from './confirmations.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'
import { classifyIrreversibleAction } from './irreversible-actions.ts'

/**
 * Passed to cutText for the name alone. The role and the surroundings are added afterwards, so a
 * whole label can be longer.
 */
const MAX_LABEL_LENGTH = 120

type Dependencies = { confirmations: Confirmations; broadcastToWindows: PushToPages }
type Findings = Pick<BrowserConfirmationRequest, 'reason' | 'confidence' | 'signals'>

/**
 * Keeps nothing between calls: what was allowed or refused sits in the shared Confirmations. A
 * question to the user does not hold the call open. The agent gets awaiting_confirmation at once,
 * and the action goes through when guard is called again with the same agent, fingerprint and
 * action type after the user has allowed it.
 */
export class ConfirmationGate {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Does it, unless the user has to allow it first. That is so as well where the page itself asks whether it is really wanted. */
  async guard(
    session: EmbeddedBrowserSession,
    actionType: ConfirmationActionType,
    target: ConfirmationTarget | null,
    act: () => Promise<BrowserToolResult>,
  ): Promise<BrowserToolResult> {
    const tab = session.activeTab
    // Without a target there is nothing to classify or to look up an answer by, so act runs
    // directly and its result is returned as it is.
    if (!target || !tab) return act()
    const { agentId } = session
    const { targetFingerprint } = target
    // This has to come before the classification, which would ask again about the very action that
    // was just allowed. The answer is spent before act runs, so if act fails, the next try needs a
    // new one.
    if (this.#dependencies.confirmations.consumeLatestConfirmation({ agentId, targetFingerprint, actionType })) {
      return session.whileAllowed(act)
    }
    const verdict = classifyIrreversibleAction(target, actionType, { pageUrl: tab.url })
    // Here nothing has been done to the page yet. In the other case, further down, act has already
    // run once.
    if (verdict.irreversible) return this.#askUser(session, actionType, target, verdict)
    const result = await act()
    const question = session.declinedQuestion
    // A declined question matters only where the action got nowhere. If it made progress all the
    // same, the result stands and the user is not asked.
    if (!question || madeProgress(result)) return result
    const signals = [`the page asks: ${question}`]
    const findings: Findings = { reason: 'confirmation_required', confidence: 'high', signals }
    const refusal = this.#askUser(session, actionType, target, findings)
    // The later error replaces the one in refusal, while its confirmation_required and
    // recovery_hint stay. The agent thus learns both that the page was told no and that the user
    // is being asked.
    return { ...refusal, error: `The page asked: ${question}, and was answered no. ${refusal.error}` }
  }

  #askUser(
    session: EmbeddedBrowserSession,
    actionType: ConfirmationActionType,
    target: ConfirmationTarget,
    { reason, confidence, signals }: Findings,
  ): BrowserToolResult {
    const { confirmations, broadcastToWindows } = this.#dependencies
    const { agentId, agentName, activeTab } = session
    const page = { pageUrl: activeTab?.url ?? '', pageTitle: activeTab?.title ?? '' }
    const { targetFingerprint, fingerprint } = target
    const action = { agentId, targetFingerprint, actionType }
    // Taking it also removes it, so it is read once here and used for both the windows and the
    // agent. A further try without a new refusal reports cancelled as false.
    const cancellation = confirmations.takeConfirmationCancellation(action)
    const targetLabel = formatConfirmationTargetLabel(target)
    const cancelled = cancellation !== null
    broadcastToWindows('browser:confirmation-required', {
      ...action,
      agentName,
      reason,
      confidence,
      signals,
      targetLabel,
      ...page,
      cancelled,
    })
    // target_fingerprint stands here twice with different contents: outside it is the target's
    // fingerprint, left out when there is none, and inside it is the targetFingerprint under which
    // the answer is looked up.
    return fail('awaiting_confirmation', {
      error: `Confirmation required before ${actionType} on ${targetLabel}.`,
      ...(fingerprint && { target_fingerprint: fingerprint }),
      confirmation_required: {
        reason,
        signals,
        target_fingerprint: targetFingerprint,
        action_type: actionType,
        confidence,
        target_label: targetLabel,
        page_url: page.pageUrl,
        page_title: page.pageTitle,
        cancelled,
      },
      recovery_hint: cancelled
        ? `${cancellation} Leave it, unless they have asked for it since: then try once more, and they are asked again.`
        : 'User must confirm via UI before this action can proceed. Nobody tells you when they have: wait some seconds and try the same again, ten times at most.',
    })
  }
}

/**
 * Role "button", name " Pay\n now " and surroundings "Cart" give: button "Pay now" in "Cart". An
 * empty name gives way to the text, then to the tag name. One of nothing but spaces is trimmed
 * away, and the quotes go with it.
 */
export function formatConfirmationTargetLabel(target: ConfirmationTarget): string {
  const { role, accessibleName, text, tagName, surroundings } = target
  const name = cutText((accessibleName || text || tagName || 'target').replace(/\s+/g, ' ').trim(), MAX_LABEL_LENGTH)
  return `${role || 'element'}${name && ` "${name}"`}${surroundings && ` in "${surroundings}"`}`
}
