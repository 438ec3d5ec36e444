import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import type { ApprovalResponse } from '../../../../window-bridge/agents.ts'
import { appendLine } from '../../../files/append-line.ts'

/** What the user has let the agents do. The answer counts, whether or not it can be written down. */
export function appendApprovalLog(path: string, response: ApprovalResponse, now: number): void {
  const { approvalId: requestId, agentId, agentName, toolName, approved, timestamp } = response
  const entry = { timestamp: now, requestId, agentId, agentName, toolName, approved, responseTimeMs: now - timestamp }
  try {
    mkdirSync(dirname(path), { recursive: true })
    appendLine(path, JSON.stringify(entry))
  } catch {}
}
