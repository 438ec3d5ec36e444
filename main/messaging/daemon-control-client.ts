/** Speaks to the messaging daemon. */
import type { DaemonPeer, DaemonStatus } from '../../window-bridge/messaging-daemon.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import { requireOwnPort } from '../own-port.ts'
import { parseJson } from '../parse-json.ts'
import { DAEMON_ADDRESS } from './daemon-contract.ts'

const REQUEST_TIMEOUT_MS = 15_000

type Request = { method?: 'POST'; body?: object; timeoutMs?: number }
type Dependencies = {
  /** null while the mounted account has none. */
  readToken: () => string | null
  address?: string
}

export class DaemonControlClient {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async daemonFetch(path: string, { method, body, timeoutMs = REQUEST_TIMEOUT_MS }: Request = {}): Promise<Response> {
    const { readToken, address = DAEMON_ADDRESS } = this.#dependencies
    const token = readToken()
    if (!token) throw new Error('daemon not running (no control token)')
    await requireOwnPort(Number(new URL(address).port))
    return fetch(address + path, {
      method: method ?? 'GET',
      headers: { authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'manual', // the token is for the daemon alone
      signal: AbortSignal.timeout(timeoutMs),
    })
  }

  async getDaemonStatus(): Promise<DaemonStatus> {
    const response = await this.daemonFetch('/status')
    if (!response.ok) throw new Error(`status ${response.status}`)
    return (await response.json()) as DaemonStatus
  }

  startConnector(id: string): Promise<Result> {
    return this.#order(`/connectors/${encodeURIComponent(id)}/start`, `startConnector(${id})`)
  }

  stopConnector(id: string): Promise<Result> {
    return this.#order(`/connectors/${encodeURIComponent(id)}/stop`, `stopConnector(${id})`)
  }

  reconnectConnector(id: string): Promise<Result> {
    return this.#order(`/connectors/${encodeURIComponent(id)}/reconnect`, `reconnectConnector(${id})`)
  }

  async reconnectAllConnectors(): Promise<{ ok: boolean; error?: string; results: unknown[] }> {
    const response = await this.daemonFetch('/connectors/reconnect-all', { method: 'POST' })
    if (response.ok) return (await response.json()) as { ok: boolean; results: unknown[] }
    throw new Error(await readRefusal(response, 'reconnectAllConnectors'))
  }

  async getBridgeStatus(): Promise<{ alive: boolean }> {
    try {
      const response = await this.daemonFetch('/bridge/status')
      return response.ok ? ((await response.json()) as { alive: boolean }) : { alive: false }
    } catch {
      return { alive: false }
    }
  }

  respawnBridge(): Promise<Result> {
    return this.#order('/bridge/respawn', 'respawnBridge')
  }

  listPendingPairings(): Promise<DaemonPeer[]> {
    return this.#read('/pairing/pending')
  }

  listPeers(): Promise<DaemonPeer[]> {
    return this.#read('/peers')
  }

  getWhatsAppQr(): Promise<{ qr: string | null }> {
    return this.#read('/whatsapp/qr')
  }

  approvePeerPairing(id: string): Promise<void> {
    return this.#change(`/pairing/${encodeURIComponent(id)}/approve`)
  }

  async verifyPairing(id: string, code: string): Promise<Result> {
    const response = await this.daemonFetch(`/pairing/${encodeURIComponent(id)}/verify`, {
      method: 'POST',
      body: { code },
    })
    return (await response.json()) as Result
  }

  blockPeerPairing(id: string): Promise<void> {
    return this.#change(`/pairing/${encodeURIComponent(id)}/block`)
  }

  forgetDaemonPeer(id: string): Promise<void> {
    return this.#change(`/peers/${encodeURIComponent(id)}/forget`)
  }

  /** Throws what went wrong: who could not be blocked may still command this computer. */
  async #change(path: string): Promise<void> {
    const response = await this.daemonFetch(path, { method: 'POST' })
    if (!response.ok) throw new Error(await readRefusal(response, path))
  }

  async #order(path: string, label: string): Promise<Result> {
    return foldDaemonResponse(await this.daemonFetch(path, { method: 'POST' }), label)
  }

  async #read<Answer>(path: string): Promise<Answer> {
    const response = await this.daemonFetch(path)
    if (response.ok) return (await response.json()) as Answer
    throw new Error(await readRefusal(response, path))
  }
}

export async function foldDaemonResponse(response: Response, label: string): Promise<Result> {
  if (response.ok) return { ok: true }
  return { ok: false, error: await readRefusal(response, label) }
}

async function readRefusal(response: Response, label: string): Promise<string> {
  const text = await response.text().catch(() => '')
  const answer = parseJson(text)
  const reason = isRecord(answer) && answer.error ? String(answer.error) : text
  return reason.trim() || `${label} failed (HTTP ${response.status})`
}

/** The pages show it quietly: most users have no daemon. */
export function isDaemonUnreachable(error: unknown): boolean {
  const codeOf = (value: unknown) => (isRecord(value) ? value['code'] : undefined)
  const cause = error instanceof Error ? error.cause : undefined
  return [codeOf(error), codeOf(cause)].includes('ECONNREFUSED') || /daemon not running/i.test(errorMessage(error))
}
