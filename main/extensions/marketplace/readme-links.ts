/*
 * Turns the list lines of a README into marketplace items. Each line has to match LISTED_LINK, and
 * the target of its link REPOSITORY; other lines are skipped. The items gather in a map by id, so
 * the first mention of a place wins and the order of the README stays.
 */
import type { MarketplaceItem, MarketplaceSource } from '../../../window-bridge/marketplace.ts'
import { withPlainLineEnds } from '../skills/skill-file.ts'
import { newItem, toInstallName } from './new-item.ts'

const LISTED_LINK = /^\s*[-*](?:\s*|\s+[*_]{1,3})\[([^\]]+)\]\(([^)]+)\)[*_]{0,3}(.*)$/
const REPOSITORY = /^https?:\/\/(?:www\.)?github\.com\/([^/#?]+)\/([^/#?]+)(?:\/tree\/[^/#?]+\/([^#?]+))?/i

/** Finds the skills that a README lists: links to repositories, or to folders in them, with what is said of each. */
export function parseReadmeSkillLinks(
  text: string,
  { source, category, marketplace }: { source: MarketplaceSource; category: string; marketplace: string },
): MarketplaceItem[] {
  const items = new Map<string, MarketplaceItem>()
  for (const line of withPlainLineEnds(text).split('\n')) {
    const [, label = '', target = '', rest = ''] = LISTED_LINK.exec(line) ?? []
    const [, owner, name, folder = ''] = REPOSITORY.exec(target.trim()) ?? []
    if (!label.trim() || !owner || !name) continue
    const repo = `${owner}/${name.replace(/\.git$/i, '')}`
    const sourcePath = decodePath(folder).replace(/\/+$/, '')
    // Owner "a", name "b.git" and folder "skills/pdf/" give the id "a/b/skills/pdf", with an
    // install name made from "pdf".
    const id = sourcePath ? `${repo}/${sourcePath}` : repo
    if (items.has(id)) continue
    const item = newItem({
      id,
      repo,
      name: label.trim(),
      description: rest.replace(/^[\s\-–:]+/, '').trim(),
      author: owner,
      marketplace,
      category,
      sourcePath,
      installName: toInstallName(id.split('/').at(-1)!),
      isSkillMd: true,
      source,
    })
    items.set(id, item)
  }
  return [...items.values()]
}

/** An address writes a space as "%20". */
function decodePath(path: string): string {
  // A stray "%" makes decodeURIComponent throw. The path is then used as written.
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
