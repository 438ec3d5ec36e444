/** Which permission the user is asked for next. */
import type { PermissionKind, PermissionState } from '../../window-bridge/onboarding.ts'

/** In the order in which they are asked for. */
const FIELDS = [
  ['accessibility', 'accessibility'],
  ['screen-recording', 'screenRecording'],
  ['automation', 'automation'],
  ['secure-storage', 'secureStorage'],
] as const satisfies [PermissionKind, keyof PermissionState][]

export type PermissionRow = { kind: PermissionKind; granted: boolean /** It is this one's turn. */; lit: boolean }

export function listPermissions(permissions: PermissionState | undefined): PermissionRow[] {
  const missing = FIELDS.filter(([, field]) => permissions?.[field].state !== 'granted').map(([kind]) => kind)
  const next = nextRequiredPermission(permissions) ?? missing[0]
  return FIELDS.map(([kind]) => ({ kind, granted: !missing.includes(kind), lit: kind === next }))
}

/** Null when the step may be left. Until the main process has told them, all but the last are required. */
export function nextRequiredPermission(permissions: PermissionState | undefined): PermissionKind | null {
  const isWaitedFor = ([kind, field]: (typeof FIELDS)[number]) =>
    kind !== 'secure-storage' && permissions?.[field].required !== false && permissions?.[field].state !== 'granted'
  return FIELDS.find(isWaitedFor)?.[0] ?? null
}
