/** Stands before each click and each Enter of an agent: what can't be taken back waits until the user allows it. */
import type { ConfirmationActionType } from '../../../window-bridge/browser.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { cutText } from '../../cut-text.ts'
import { type BrowserToolResult, fail } from './action-result.ts'
import type { Confirmations } from './confirmations.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'
import { classifyIrreversibleAction } from './irreversible-actions.ts'

const MAX_LABEL_LENGTH = 120

type Dependencies = { confirmations: Confirmations; broadcastToWindows: PushToPages }
/** `isAllowed`: the user has just said yes to it. */
export type GateAnswer = { refusal: BrowserToolResult } | { refusal: null; isAllowed: boolean }

export class ConfirmationGate {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  ask(
    session: EmbeddedBrowserSession,
    actionType: ConfirmationActionType,
    target: ConfirmationTarget | null,
  ): GateAnswer {
    const { confirmations, broadcastToWindows } = this.#dependencies
    const tab = session.activeTab
    if (!target || !tab) return { refusal: null, isAllowed: false }
    const { agentId, agentName } = session
    const page = { pageUrl: tab.url, pageTitle: tab.title }
    const verdict = classifyIrreversibleAction(target, actionType, page)
    if (!verdict.irreversible) return { refusal: null, isAllowed: false }
    const { targetFingerprint, fingerprint } = target
    const action = { agentId, targetFingerprint, actionType }
    if (confirmations.consumeLatestConfirmation(action)) return { refusal: null, isAllowed: true }

    const cancellation = confirmations.takeConfirmationCancellation(action)
    const { reason, confidence, signals } = verdict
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
    const refusal = fail('awaiting_confirmation', {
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
    return { refusal }
  }
}

export function formatConfirmationTargetLabel({ role, accessibleName, text, tagName }: ConfirmationTarget): string {
  const name = cutText((accessibleName || text || tagName || 'target').replace(/\s+/g, ' ').trim(), MAX_LABEL_LENGTH)
  return `${role || 'element'}${name && ` "${name}"`}`
}
