/**
 * An agent may report success although the server has refused what it sent. While this is switched on, the requests behind each
 * submission are kept for some seconds and compared with what the agent says in the end.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { appendLine } from '../../files/append-line.ts'
import type { BrowserTab } from './browser-tab.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import type { BrowsingAgent } from './embedded-browser-manager.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'
import {
  type CapturedRequest,
  classifyResponseType,
  detectSubmitIntent,
  INSTALL_PROBE_SCRIPT,
  mergeProbe,
  pickPrimaryRequest,
  READ_PROBE_SCRIPT,
  type SubmitIntent,
} from './submissions.ts'
import { isSwitchedOn } from './switches.ts'
import type { ActionOutcome } from './targeted-actions.ts'

const CAPTURE_MS = 8_000
const MAX_CAPTURES = 10
const MAX_PREVIEW_LENGTH = 200

/**
 * The listeners fill `requests` in place while the capture is open. `finalized` turns true once,
 * at the end, and until then the capture is not judged.
 */
type Capture = {
  agentName: string
  action: string
  submission: SubmitIntent
  startTs: number
  settleCompleteTs: number
  endTs: number
  requests: CapturedRequest[]
  finalized: boolean
}
type Claim = { taskId: string; statedOutcome: string }
type WatchedAction = {
  session: EmbeddedBrowserSession
  action: string
  params: Record<string, unknown>
  target: ConfirmationTarget | null
}
type Dependencies = {
  locateAgentDir: (agentId: string) => string
  getAgentConfig: (agentId: string) => BrowsingAgent | undefined
  broadcastToWindows: PushToPages
}

/**
 * Brings together two things that arrive in either order: what an agent claims, and what its
 * submissions were answered. Both ends call `#judge`, which does nothing until a claim is there
 * and at least one capture is final. Both maps are keyed by agent id.
 */
export class SilentFailures {
  readonly #dependencies: Dependencies
  readonly #captures = new Map<string, Capture[]>()
  /**
   * One for each agent, the newest replacing the one before. It stays after judging, so captures
   * that become final later are compared with it too.
   */
  readonly #claims = new Map<string, Claim>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Carries the action out, and listens if it sends something. */
  async watch(action: WatchedAction, run: () => Promise<ActionOutcome>): Promise<ActionOutcome> {
    // Awaited before the action runs, because the listeners must be in place when the request goes
    // out.
    const capture = isSwitchedOn('TARVIO_ENABLE_SILENT_FAILURE_DETECTOR') ? await this.#beginCapture(action) : null
    const outcome = await run()
    // What the user has yet to allow was not sent; the next try is a submission of its own.
    if (outcome.result.reason === 'awaiting_confirmation') capture?.drop()
    else capture?.finishLater()
    return outcome
  }

  noteSuccessfulOutcome({ agentId, ...claim }: Claim & { agentId: string }): void {
    if (!isSwitchedOn('TARVIO_ENABLE_SILENT_FAILURE_DETECTOR')) return
    this.#claims.set(agentId, claim)
    this.#judge(agentId)
  }

  /**
   * Null when there is no active tab or the action submits nothing; `watch` then merely runs the
   * action.
   */
  async #beginCapture({ session, action, params, target }: WatchedAction) {
    const tab = session.activeTab
    const submission = tab && detectSubmitIntent(action, target, params, { page_url: tab.url, page_title: tab.title })
    if (!submission) return null
    const { agentId, agentName } = session
    const now = Date.now()
    const capture: Capture = {
      agentName,
      action,
      submission,
      startTs: now,
      settleCompleteTs: now,
      endTs: now,
      requests: [],
      finalized: false,
    }
    // Beyond ten the oldest falls out of the list. Its timer still runs, but `#judge` no longer
    // finds it, so it is not reported.
    this.#captures.set(agentId, [...(this.#captures.get(agentId) ?? []), capture].slice(-MAX_CAPTURES))
    await tab.evaluate(INSTALL_PROBE_SCRIPT, { userGesture: true }).catch(() => {}) // the page may be on its way
    const stopListening = followRequests(tab, capture)
    // The order matters: the end is noted before the probe is read, which may take a while, and
    // `finalized` is set before `#judge`, which passes over captures without it.
    const finish = async () => {
      capture.endTs = Date.now()
      stopListening()
      const probe = tab.isGone ? null : await tab.evaluate(READ_PROBE_SCRIPT).catch(() => null)
      mergeProbe(capture.submission, probe, capture.startTs)
      capture.finalized = true
      this.#judge(agentId)
    }
    return {
      drop: () => {
        stopListening()
        // Compared by identity, so other captures of the same agent stay, even for the same
        // action.
        this.#captures.set(
          agentId,
          (this.#captures.get(agentId) ?? []).filter((known) => known !== capture),
        )
      },
      finishLater() {
        // The window is counted from the end of the action, not from its start. An action of 1,500
        // ms gives a settle time of start + 1,500 and an end of about start + 9,500. The timer
        // alone does not keep the process running.
        capture.settleCompleteTs = Date.now()
        setTimeout(finish, CAPTURE_MS).unref()
      },
    }
  }

  #judge(agentId: string) {
    const claim = this.#claims.get(agentId)
    if (!claim) return
    const captures = this.#captures.get(agentId) ?? []
    // Final captures leave the list before they are reported, so none is reported twice. Those
    // still open stay for the next call, which their own `finish` makes.
    this.#captures.set(
      agentId,
      captures.filter(({ finalized }) => !finalized),
    )
    for (const capture of captures.filter(({ finalized }) => finalized)) this.#report(agentId, capture, claim)
  }

  #report(agentId: string, capture: Capture, { taskId, statedOutcome }: Claim) {
    const { action, submission, startTs, settleCompleteTs, endTs, requests, agentName } = capture
    const primary = pickPrimaryRequest(requests, submission)
    // 0 stands for no primary request or one without a response, and does not count as a failure.
    // So 422 and 503 raise an alert, while 302 and a broken connection do not.
    const status = primary?.status ?? 0
    const hasFailed = status >= 400 && status <= 599
    const alert = {
      stated_outcome: statedOutcome,
      actual_status: status,
      primary_request_url: primary?.url ?? '',
      response_body_preview: primary?.response_body_preview ?? '',
    }
    // Written for each judged capture, failed or not; only a failed one carries `alert`.
    const event = {
      id: randomUUID(),
      agent_id: agentId,
      task_id: taskId,
      detected_at: Date.now(),
      action,
      submission,
      capture_window: {
        start_ts: startTs,
        settle_complete_ts: settleCompleteTs,
        end_ts: endTs,
        request_count: requests.length,
      },
      stated_outcome: statedOutcome,
      claimed_success: true,
      primary_request: primary,
      silent_failure: hasFailed,
      surfaced: hasFailed,
      ...(hasFailed && { alert }),
    }
    const { locateAgentDir, getAgentConfig, broadcastToWindows } = this.#dependencies
    try {
      const folder = locateAgentDir(agentId)
      mkdirSync(folder, { recursive: true })
      appendLine(join(folder, 'silent-failure-events.jsonl'), JSON.stringify(event))
    } catch {
      // The user is told all the same.
    }
    // What went well ends in the log file, and no window hears of it.
    if (!hasFailed) return
    broadcastToWindows('tarvio:silent-failure-alert', { agentId, agentName, alert, event })
    const lines = [
      'Silent browser failure detected.',
      `Stated outcome: ${alert.stated_outcome}`,
      `Actual status: ${alert.actual_status}`,
      `Primary request: ${alert.primary_request_url}`,
      ...(alert.response_body_preview ? [`Response: ${alert.response_body_preview}`] : []),
    ]
    broadcastToWindows('tarvio:agent-activity', {
      agentId,
      agentName,
      color: getAgentConfig(agentId)?.color ?? '',
      timestamp: Date.now(),
      type: 'inbox',
      content: lines.join('\n'),
    })
  }
}

/**
 * Writes into the array of the capture itself, so what arrives here is seen by `finish` and
 * `#report` without being handed over. The returned function removes all four listeners.
 */
function followRequests(tab: BrowserTab, { requests }: Capture): () => void {
  // Answers undefined for an id not seen being sent, so later events of requests that began before
  // the listening change nothing.
  const update = (requestId: string, change: Partial<CapturedRequest>) => {
    const request = requests.find(({ request_id }) => request_id === requestId)
    if (request) Object.assign(request, change)
    return request
  }
  // Never negative, even if the system clock is set back meanwhile.
  const sinceStart = (requestId: string) => {
    const request = requests.find(({ request_id }) => request_id === requestId)
    return request ? Math.max(0, Date.now() - request.ts) : 0
  }
  const offs = [
    tab.on('Network.requestWillBeSent', ({ requestId: request_id, request: { url, method = 'GET' } }) => {
      // A redirect is announced again under the same id. It then updates the known entry, which
      // keeps its first `ts`, so the duration covers the whole chain.
      if (!update(request_id, { url, method }))
        requests.push({ request_id, url, method, type: 'other', ts: Date.now() })
    }),
    tab.on('Network.responseReceived', ({ requestId, response: { status, url, mimeType = '' } }) =>
      update(requestId, { status, url, type: classifyResponseType(url, mimeType) }),
    ),
    tab.on('Network.loadingFailed', ({ requestId, errorText }) =>
      update(requestId, { error: errorText || 'network error', duration_ms: sinceStart(requestId) }),
    ),
    tab.on('Network.loadingFinished', async ({ requestId, encodedDataLength = 0 }) => {
      const request = update(requestId, {
        response_body_size: encodedDataLength,
        duration_ms: sinceStart(requestId),
      })
      if (!request) return
      // The body may be gone once the page has moved on; the request then keeps its size and
      // duration but gets no preview. Binary bodies get none either.
      const answer = await tab.call('Network.getResponseBody', { requestId }).catch(() => null)
      if (!answer || answer.base64Encoded) return
      request.response_body_preview = answer.body.slice(0, MAX_PREVIEW_LENGTH)
      // The encoded length is what came over the wire, perhaps compressed: 300 bytes that unpack
      // to 1,200 characters are noted as 1,200.
      request.response_body_size = Math.max(encodedDataLength, answer.body.length)
    }),
  ]
  return () => {
    for (const off of offs) off()
  }
}
