/** Which permission the user is asked for next. */
import type { PermissionKind, PermissionState } from '../../window-bridge/onboarding.ts'

/** In the order in which they are asked for. The last one is never waited for. */
const FIELDS = [
  ['accessibility', 'accessibility'],
  ['screen-recording', 'screenRecording'],
  ['automation', 'automation'],
  ['secure-storage', 'secureStorage'],
] as const satisfies [PermissionKind, keyof PermissionState][]

export type PermissionRow = { kind: PermissionKind; granted: boolean /** It is this one's turn. */; lit: boolean }

export function listPermissions(permissions: PermissionState | undefined): PermissionRow[] {
  const granted = FIELDS.map(([, field]) => permissions?.[field].state === 'granted')
  const next = granted.indexOf(false)
  return FIELDS.map(([kind], index) => ({ kind, granted: granted[index]!, lit: index === next }))
}

/** Null when the step may be left. */
export function nextRequiredPermission(permissions: PermissionState | undefined): PermissionKind | null {
  const missing = listPermissions(permissions).find(({ lit }) => lit)
  return missing && missing.kind !== 'secure-storage' ? missing.kind : null
}
