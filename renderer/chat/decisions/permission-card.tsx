import type { PermissionRequest } from '../../state/session-tab.ts'

type PermissionCardProps = {
  tabId: string
  /** The first of the tab's queue. */
  permission: PermissionRequest
  /** How many wait, this one included. */
  queueLength?: number
}

export function PermissionCard({ permission }: PermissionCardProps) {
  return <p>{permission.toolTitle}</p>
}
