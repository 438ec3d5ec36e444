/** What extends the assistant: skills, what the marketplace knows of them, and orbs. */
import { homedir } from 'node:os'
import type { Frame } from '../app/frame.ts'
import { createSkillSync } from '../app/skill-sync.ts'
import { SkillManager } from '../extensions/skills/skill-manager.ts'
import { SkillProvisioning } from '../extensions/skills/skill-provisioning.ts'
import { answerSkillRequests } from '../extensions/skills/skill-requests.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { ServedPages } from './served-pages.ts'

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

type Dependencies = { frame: Frame; programs: LocalPrograms }

export function createExtensionServices({ frame, programs }: Dependencies) {
  const { shell, attempt, logMain } = frame
  const device = { homeFolder: homedir(), now: Date.now }
  const skillManager = new SkillManager({ ...device, log: (message) => frame.log('skill-manager', message) })
  const skillProvisioning = new SkillProvisioning({
    ...device,
    programs,
    appFolder: shell.app.appFolder,
    log: (message) => frame.log('skills', message),
  })
  return {
    skillManager,
    skillProvisioning,
    syncUnifiedSkills: createSkillSync({ skillManager, attempt, log: logMain }),
    likes: notBuiltYet<Likes>('likes'),
    orbHost: notBuiltYet<OrbHost>('orbHost'),
  }
}

export function serveExtensionPages({ pageCalls, skillManager }: ServedPages & { skillManager: SkillManager }): void {
  answerSkillRequests(pageCalls.answer, skillManager)
}
