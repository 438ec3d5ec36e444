/** What extends the assistant: skills, what the marketplace knows of them, and orbs. */
import type { SkillStatus } from '../../window-bridge/skills.ts'
import type { Attempt } from '../app/attempt.ts'
import { createSkillSync } from '../app/skill-sync.ts'
import { notBuiltYet } from '../not-built-yet.ts'

export interface SkillManager {
  initialize(): void
  refresh(): void
  /** Names the user's skills for a model; empty without any. */
  buildManifest(options: { includePaths: boolean }): string
  /** The text of a skill, for a model to follow. null when no skill has that name. */
  invoke(name: string, args?: string): string | null
  getAll(): { name: string }[]
  syncAll(): { copied: number; skipped: number; failed: number }
  shutdown(): void
}

export interface SkillProvisioning {
  provisionSkills(report: (status: SkillStatus) => void): Promise<void>
}

export interface Likes {
  initLikes(): Promise<void>
  resetLikesForAccountProfile(): void
}

export interface OrbHost {
  ensureOrbDirs(): void
  setContext(context: { theme?: 'dark' | 'light'; connectors?: object[] }): void
  setOrbCronHandler(run: (orbId: string, action: unknown) => void): void
  restoreOrbCronJobs(): void
  closeAllOrbDatabases(): void
  resetOrbHostState(): void
}

type Dependencies = { attempt: Attempt; logMain: (message: string) => void }

export function createExtensionServices({ attempt, logMain }: Dependencies) {
  const skillManager = notBuiltYet<SkillManager>('skillManager')
  return {
    skillManager,
    skillProvisioning: notBuiltYet<SkillProvisioning>('skillProvisioning'),
    syncUnifiedSkills: createSkillSync({ skillManager, attempt, log: logMain }),
    likes: notBuiltYet<Likes>('likes'),
    orbHost: notBuiltYet<OrbHost>('orbHost'),
  }
}
