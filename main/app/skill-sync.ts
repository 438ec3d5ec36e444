/*
 * Builds a function that refreshes the skill manager, copies the skills and logs the counts, all
 * inside `attempt`, so its caller gets neither a promise nor a result.
 */
import type { CopyResult } from '../../window-bridge/skills.ts'
import type { Attempt } from './attempt.ts'

type Dependencies = {
  skillManager: { refresh(): void; syncAll(): Promise<CopyResult> }
  attempt: Attempt
  log: (message: string) => void
}
export type SyncUnifiedSkills = (reason: string) => void

/** Copies the user's skills into the folders of the coding CLIs. */
export function createSkillSync({ skillManager, attempt, log }: Dependencies): SyncUnifiedSkills {
  return (reason) => {
    attempt(`Unified skill sync failed (${reason})`, async () => {
      skillManager.refresh()
      const { copied, skipped, failed } = await skillManager.syncAll()
      // Skipped skills alone give no line: copied=0 skipped=12 failed=0 stays silent.
      if (copied === 0 && failed === 0) return
      log(`Unified skill sync (${reason}): copied=${copied} skipped=${skipped} failed=${failed}`)
    })
  }
}
