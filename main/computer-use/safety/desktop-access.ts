import type { AutomationSafety } from './automation-safety.ts'

export type DesktopAccess = Pick<
  AutomationSafety,
  'findMissingDesktop' | 'hasScreenRecordingPermission' | 'hasAccessibilityPermission'
>

/** null when the desktop can be controlled. `describe` says what to do about a permission of macOS that is missing. */
export async function findMissingAccess(
  safety: DesktopAccess,
  describe: (permission: 'Screen Recording' | 'Accessibility') => string,
): Promise<string | null> {
  const missing = await safety.findMissingDesktop()
  if (missing) return missing
  const [canSee, canAct] = await Promise.all([
    safety.hasScreenRecordingPermission(),
    safety.hasAccessibilityPermission(),
  ])
  if (!canSee) return describe('Screen Recording')
  return canAct ? null : describe('Accessibility')
}
