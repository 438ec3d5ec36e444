/*
 * Connects the requests of the pages with the marketplace, the installs and the likes. Registering
 * keeps no state of its own: each handler takes what it needs from the request and hands back what
 * the service returns. Installing is the one request with a second step, a sync of the skills.
 */
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { SyncUnifiedSkills } from '../../app/skill-sync.ts'
import type { Likes } from './likes.ts'
import type { MarketplaceInstalls } from './marketplace-installs.ts'
import type { SkillMarketplace } from './skill-marketplace.ts'

type Dependencies = {
  skillMarketplace: SkillMarketplace
  marketplaceInstalls: MarketplaceInstalls
  likes: Likes
  syncUnifiedSkills: SyncUnifiedSkills
  logMain: (message: string) => void
}

export function answerMarketplaceRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { skillMarketplace, marketplaceInstalls, likes, syncUnifiedSkills, logMain } = dependencies
  answer('tarvio:marketplace-fetch', (request) => {
    logMain('IPC MARKETPLACE_FETCH')
    return skillMarketplace.fetchMarketplace(request?.forceRefresh)
  })
  answer('tarvio:marketplace-installed', () => {
    logMain('IPC MARKETPLACE_INSTALLED')
    return marketplaceInstalls.listInstalled()
  })
  answer('tarvio:marketplace-install', async (request) => {
    // The default type is only for the log line; the request itself is passed on unchanged.
    const { pluginName, repo, installType = 'skill-file', isSkillMd } = request
    logMain(`IPC MARKETPLACE_INSTALL: ${pluginName} from ${repo} (installType=${installType})`)
    const result = await marketplaceInstalls.installPlugin(request)
    // A missing `isSkillMd` counts as true, since only an explicit false skips the sync. A failed
    // install skips it too.
    if (result.ok && isSkillMd !== false) syncUnifiedSkills(`marketplace-install:${pluginName}`)
    return result
  })
  answer('tarvio:marketplace-uninstall', ({ pluginName }) => {
    logMain(`IPC MARKETPLACE_UNINSTALL: ${pluginName}`)
    return marketplaceInstalls.uninstallPlugin(pluginName)
  })
  answer('tarvio:likes-get-all', () => ({ likes: likes.getLikes() }))
  answer('tarvio:likes-toggle', ({ itemId }) => likes.toggleLike(itemId))
}
