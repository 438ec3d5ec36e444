/** Requests that answer a failure with a record do so as well when they can't use what they were sent. */
import type { ChannelName } from '../../window-bridge/ipc.ts'

const OUTCOMES: ReadonlySet<string> = new Set<ChannelName>([
  'dori:update-section',
  'dori:delete-section',
  'dori:move-agent-to-section',
  'dori:create-division',
  'dori:rename-division',
  'dori:delete-division',
  'dori:create-department-in-division',
  'dori:move-department-to-division',
  'dori:orgboard-assign-manager',
  'dori:orgboard-reorder-dept-workers',
  'dori:orgboard-set-dept-worker-layout',
  'dori:create-org',
  'dori:rename-org',
  'dori:delete-org',
  'dori:move-agent-to-org',
  'dori:department-delete',
  'dori:department-assign-agent',
])
const VALUES_OR_ERRORS: ReadonlySet<string> = new Set<ChannelName>([
  'dori:create-section',
  'dori:department-create',
  'dori:department-update',
  'dori:department-get-for-agent',
])
const RESULTS: ReadonlySet<string> = new Set<ChannelName>([
  'dori:review-delivery-approve',
  'dori:review-delivery-reject',
  'dori:review-delivery-pass-through',
  'dori:subscriptions:create',
  'dori:delivery-attach-add',
  'dori:delivery-attach-remove',
  'dori:delivery-attach-read',
  'dori:delivery-attach-thumbnail',
  'dori:delivery-attach-save-as',
  'dori:delivery-attach-clone-from',
  'dori:delivery-compose-send',
  'tarvio:mcp-connect',
  'tarvio:mcp-retry',
  'tarvio:mcp-self-test',
  'tarvio:custom-mcp-add',
  'tarvio:custom-mcp-delete',
  'tarvio:featured-open-setup',
  'tarvio:featured-add',
])

/** null for requests whose promise rejects. */
export function findFailureRecord(channel: string, error: string): object | null {
  if (OUTCOMES.has(channel)) return { success: false, error }
  if (VALUES_OR_ERRORS.has(channel)) return { error }
  return RESULTS.has(channel) ? { ok: false, error } : null
}
