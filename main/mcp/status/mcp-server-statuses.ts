import type { McpErrorStatus, McpServerStatus } from '../../../window-bridge/mcp-servers.ts'

/** Fields that are not named stay as they are; null removes one. */
type McpStatusPatch = {
  status: McpServerStatus['status']
  retryCount?: number
  toolCount?: number
  connectedAt?: number
  attemptedNow?: true
  nextRetryAt?: number | null
  error?: McpErrorStatus | null
}

type Dependencies = { now: () => number }

/** How each MCP server is, whoever of the app uses it, and the attempts to connect one that can be called off. */
export class McpServerStatuses {
  readonly #dependencies: Dependencies
  readonly #statuses = new Map<string, McpServerStatus>()
  readonly #retries = new Map<string, AbortController>()
  readonly #listeners = new Set<(status: McpServerStatus) => void>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  updateMcpStatus(serverId: string, patch: McpStatusPatch): McpServerStatus {
    const { now } = this.#dependencies
    const stored = this.#statuses.get(serverId)
    const { status } = patch
    const isConnected = status === 'connected'
    const nextRetryAt = isConnected ? null : (pick(patch.nextRetryAt, stored?.nextRetryAt) ?? null)
    const error = status === 'error' ? pick(patch.error, stored?.error) : patch.error
    const record: McpServerStatus = {
      serverId,
      status,
      retryCount: isConnected ? 0 : (patch.retryCount ?? stored?.retryCount ?? 0),
      toolCount: patch.toolCount ?? stored?.toolCount,
      connectedAt: patch.connectedAt ?? (isConnected ? now() : stored?.connectedAt),
      lastAttemptAt: patch.attemptedNow ? now() : stored?.lastAttemptAt,
      nextRetryAt: nextRetryAt ?? undefined,
      error: isConnected ? undefined : (error ?? undefined),
    }
    this.#statuses.set(serverId, record)
    for (const tell of this.#listeners) tell(structuredClone(record))
    return structuredClone(record)
  }

  getMcpStatus(serverId: string): McpServerStatus | null {
    return structuredClone(this.#statuses.get(serverId) ?? null)
  }

  /** In the order in which the servers first appeared. */
  listMcpStatuses(): McpServerStatus[] {
    return structuredClone([...this.#statuses.values()])
  }

  /** The next account may use the same services, and has not failed to reach them. */
  leaveAccount(): void {
    this.#statuses.clear()
  }

  onMcpStatusChanged(listener: (status: McpServerStatus) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** A newer run to connect a server ends the one before. */
  registerMcpRetryController(serverId: string, controller: AbortController): void {
    this.#retries.get(serverId)?.abort()
    this.#retries.set(serverId, controller)
  }

  releaseMcpRetryController(serverId: string, controller: AbortController): void {
    if (this.#retries.get(serverId) === controller) this.#retries.delete(serverId)
  }

  /** Answers whether there was a run to end. */
  abortMcpRetry(serverId: string): boolean {
    const controller = this.#retries.get(serverId)
    controller?.abort()
    return this.#retries.delete(serverId)
  }
}

function pick<Value>(patched: Value | null | undefined, stored: Value | undefined): Value | null | undefined {
  return patched === undefined ? stored : patched
}

/** A server of a section, which only the section's agents use. */
export function agentMcpServerId(name: string): string {
  return `agent-mcp:${name}`
}
