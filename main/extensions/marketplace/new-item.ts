import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { gitHubAddress } from './github-files.ts'
import { deriveMarketplaceTags } from './marketplace-tags.ts'

type Given = Omit<MarketplaceItem, 'version' | 'installType' | 'tags' | 'repoUrl'> &
  Partial<Pick<MarketplaceItem, 'version' | 'installType' | 'repoUrl'>>

/** With what follows from the rest; `about` is what else is looked at for tags. */
export function newItem(given: Given, about = given.sourcePath || given.id): MarketplaceItem {
  const { name, description, repo } = given
  return {
    version: '0.0.0',
    installType: 'skill-file',
    repoUrl: gitHubAddress(repo),
    ...given,
    tags: deriveMarketplaceTags(name, description, about),
  }
}

/** A name as a folder may have it. */
export function toInstallName(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
}

export function textOr(value: unknown, otherwise: string): string {
  return isText(value) && value.trim() ? value.trim() : otherwise
}

/** As manifests write paths: "./skills/pdf/". */
export function plainPath(path: string): string {
  return path.replace(/^\.\//, '').replace(/\/$/, '')
}
