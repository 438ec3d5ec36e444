/** What extends the assistant: skills, and what the marketplace knows of them. */
import { homedir } from 'node:os'
import type { Frame } from '../app/frame.ts'
import { createSkillSync } from '../app/skill-sync.ts'
import { answerCatalogRequests } from '../extensions/catalog/catalog-requests.ts'
import { GitHubFiles } from '../extensions/marketplace/github-files.ts'
import { Likes } from '../extensions/marketplace/likes.ts'
import { MarketplaceInstalls } from '../extensions/marketplace/marketplace-installs.ts'
import { answerMarketplaceRequests } from '../extensions/marketplace/marketplace-requests.ts'
import { SkillMarketplace } from '../extensions/marketplace/skill-marketplace.ts'
import { SkillManager } from '../extensions/skills/skill-manager.ts'
import { SkillProvisioning } from '../extensions/skills/skill-provisioning.ts'
import { answerSkillRequests } from '../extensions/skills/skill-requests.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = { frame: Frame; programs: LocalPrograms }

export function createExtensionServices({ frame, programs }: Dependencies) {
  const { shell, accounts, attempt, logMain } = frame
  const device = { homeFolder: homedir(), now: Date.now }
  const skillManager = new SkillManager({ ...device, log: (message) => frame.log('skill-manager', message) })
  const skillProvisioning = new SkillProvisioning({
    ...device,
    programs,
    appFolder: shell.app.appFolder,
    log: (message) => frame.log('skills', message),
  })
  const logMarketplace = (message: string) => frame.log('marketplace', message)
  const files = new GitHubFiles(shell.system.fetch)
  const skillMarketplace = new SkillMarketplace({ ...device, files, log: logMarketplace })
  const marketplaceInstalls = new MarketplaceInstalls({
    ...device,
    accounts,
    marketplace: skillMarketplace,
    files,
    programs,
    log: logMarketplace,
  })
  const likes = new Likes({
    ...device,
    environment: process.env,
    accounts,
    fetch: shell.system.fetch,
    log: (message) => frame.log('likes', message),
  })
  return {
    skillManager,
    skillProvisioning,
    syncUnifiedSkills: createSkillSync({ skillManager, attempt, log: logMain }),
    likes,
    skillMarketplace,
    marketplaceInstalls,
  }
}

type ExtensionPages = ServedPages & ReturnType<typeof createExtensionServices>

export function serveExtensionPages(services: ExtensionPages): void {
  const { frame, pageCalls, skillManager } = services
  answerSkillRequests(pageCalls.answer, skillManager)
  answerCatalogRequests(pageCalls.answer, frame.logMain)
  answerMarketplaceRequests(pageCalls.answer, { ...services, logMain: frame.logMain })
}
