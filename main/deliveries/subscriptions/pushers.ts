/** The ways by which a notification reaches the user: the app itself, and the messaging daemon for phones and team chats. */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { Subscription } from '../../../window-bridge/subscriptions.ts'
import type { AgentConfig } from '../../agents/agent-config.ts'
import { cutText } from '../../cut-text.ts'
import { requireOwnPort } from '../../own-port.ts'
import { parseJson } from '../../parse-json.ts'
import type { DeliveryStore } from '../delivery-store.ts'

/**
 * Covers the request and the reading of its answer, as the signal aborts both.
 */
const PUSH_TIMEOUT_MS = 5_000
/**
 * Only for the activity entry; the inbox and the main chat get the whole text.
 */
const MAX_SHOWN_LENGTH = 2_000

export type PushRequest = Pick<
  Subscription,
  'connector' | 'accountId' | 'threadKey' | 'sourceMessageId' | 'agentId'
> & { text: string; agentName: string }
export type Push = (request: PushRequest) => Promise<Result>

type Desktop = {
  deliveryStore: Pick<DeliveryStore, 'append'>
  getAgentConfig: (agentId: string) => AgentConfig | undefined
  broadcastToWindows: PushToPages
  now: () => number
}

/** Into the inbox and the main chat. */
export function createDesktopPusher({ deliveryStore, getAgentConfig, broadcastToWindows, now }: Desktop): Push {
  return async ({ agentId, agentName, text }) => {
    // An agent without a config keeps the name that came with the request, or "Agent" if that is
    // empty, and gets no colour and no orgId.
    const { name = agentName || 'Agent', color = '', orgId } = getAgentConfig(agentId) ?? {}
    const agent = { agentId: agentId || 'unknown', agentName: name }
    // isNotice keeps the catch-up after a restart from taking this record for new work of the
    // agent and telling it again. If the append throws, no window hears of the notice and the push
    // is rejected, which the service treats as a failed one.
    deliveryStore.append({ ...agent, color, content: text, isNotice: true, ...(orgId && { orgId }) })
    const timestamp = now()
    const content = cutText(text, MAX_SHOWN_LENGTH)
    broadcastToWindows('tarvio:agent-activity', { ...agent, color, timestamp, type: 'delivery', content })
    broadcastToWindows('tarvio:main-chat-system-message', { ...agent, agentColor: color, content: text, timestamp })
    return { ok: true }
  }
}

export function createDaemonPusher({ baseUrl, token }: { baseUrl: string; token: string }): Push {
  return async (request) => {
    try {
      // Awaited before the token is sent: if it throws, no request goes out and its message
      // becomes the error of the result.
      await requireOwnPort(Number(new URL(baseUrl).port))
      const response = await fetch(`${baseUrl}/push-to-thread`, {
        method: 'POST',
        headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
        body: JSON.stringify(request),
        redirect: 'manual', // the token is for the daemon alone
        signal: AbortSignal.timeout(PUSH_TIMEOUT_MS),
      })
      // A redirect ends here as well, as it is not followed: 302 gives "http_302".
      if (!response.ok) return { ok: false, error: `http_${response.status}` }
      const answer = parseJson(await response.text())
      // Only a literal true counts as taken. {"ok":"yes"} or a page of HTML gives "unknown", and
      // the service tries again later.
      if (isRecord(answer) && answer.ok === true) return { ok: true }
      return { ok: false, error: isRecord(answer) && answer.error ? String(answer.error) : 'unknown' }
    } catch (error) {
      return { ok: false, error: errorMessage(error) }
    }
  }
}
