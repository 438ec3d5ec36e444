/** Anthropic's marketplaces: a manifest names the skills and plugins, and each of these says more about itself. */
import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText, listOf } from '../../../window-bridge/shapes.ts'
import { type GitHubFiles, parseJson } from './github-files.ts'
import { newItem, plainPath, textOr } from './new-item.ts'
import { readSkillHeader } from './read-skill-header.ts'

/**
 * The manifest is checked for a name in each entry and no further, so the other fields stay
 * unknown and are narrowed where they are read.
 */
type Entry = { name: string; description?: unknown; author?: unknown; source?: unknown; skills?: unknown }
/**
 * One entry gives a single Listed, or one for each skill that it names. All of those share the
 * entry, and so its description and author.
 */
type Listed = { isSkillMd: boolean; path: string; installName: string; entry: Entry }

type Dependencies = {
  files: GitHubFiles
  /** The text of a `SKILL.md` that was read on the way. */
  keepSkillText: (item: Pick<MarketplaceItem, 'repo' | 'sourcePath'>, text: string) => void
  log: (message: string) => void
}

/** Rejects when the marketplace can't be read as a whole. */
export async function fetchOfficialItems(
  { repo, category }: { repo: string; category: string },
  dependencies: Dependencies,
): Promise<MarketplaceItem[]> {
  const { files, log } = dependencies
  log(`Fetching marketplace: ${repo}`)
  const { ok, status, body } = await files.read(repo, '.claude-plugin/marketplace.json')
  if (!ok) throw new Error(`Failed to fetch marketplace for ${repo}: ${status}`)
  const manifest = parseJson(body)
  if (!isRecord(manifest) || !isEntries(manifest.plugins)) throw new Error(`The marketplace of ${repo} is damaged`)
  const marketplace = textOr(manifest.name, repo)

  // The reads start together, and Promise.all keeps the order of the manifest. No item can make
  // the list reject over its own file, since readDetails catches what fails and answers with an
  // empty record.
  const items = manifest.plugins.flatMap(listEntry).map(async (listed) => {
    const { path, installName, isSkillMd, entry } = listed
    const details = await readDetails(repo, listed, dependencies)
    // Order matters in this literal. The details come after the values of the manifest and replace
    // them, but before the fields that place the item, which a file can't change. With the path
    // "skills/pdf" and no readable file, the name is "pdf".
    return newItem(
      {
        id: `${repo}/${path || installName}`,
        name: path.split('/').at(-1) || installName,
        description: isText(entry.description) ? entry.description : '',
        author: authorOf(entry.author) || 'Anthropic',
        ...details,
        marketplace,
        repo,
        sourcePath: path,
        installName,
        category,
        isSkillMd,
        source: 'official',
      },
      path,
    )
  })
  return Promise.all(items)
}

const isEntries = listOf((entry): entry is Entry => isRecord(entry) && isText(entry.name) && entry.name.trim() !== '')

function listEntry(entry: Entry): Listed[] {
  const { name, source, skills } = entry
  // Skills win over the source: an entry that names some is listed by them alone. A path
  // "skills/pdf" is installed as "pdf", and an empty path takes the name of the entry.
  if (Array.isArray(skills) && skills.length > 0) {
    return skills.filter(isText).map((listed) => {
      const path = plainPath(listed)
      return { isSkillMd: true, path, installName: path.split('/').at(-1) || name, entry }
    })
  }
  // One whose source is no path lies in a repository of its own.
  const path = isRecord(source) ? '' : plainPath(isText(source) ? source : '') || name
  return [{ isSkillMd: false, path, installName: name, entry }]
}

/** What the item says of itself. What can't be read stays as the manifest has it. */
async function readDetails(
  repo: string,
  { isSkillMd, path }: Listed,
  { files, keepSkillText, log }: Dependencies,
): Promise<Partial<Pick<MarketplaceItem, 'name' | 'description' | 'version' | 'author'>>> {
  // An empty path would ask for a file at the root of this repository, which says nothing about
  // the item.
  if (!path) return {}
  const file = isSkillMd ? 'SKILL.md' : '.claude-plugin/plugin.json'
  try {
    const { ok, body } = await files.read(repo, `${path}/${file}`)
    if (!ok) return {}
    // Kept under the same repo and path that the item carries, so that the text can be found from
    // the item later.
    if (isSkillMd) keepSkillText({ repo, sourcePath: path }, body)
    // Damaged JSON throws here, and the catch below leaves the item as the manifest has it.
    return withoutBlanks(isSkillMd ? readSkillHeader(body) : readPlugin(JSON.parse(body)))
  } catch (error) {
    log(`${file} fetch failed for ${path}: ${errorMessage(error)}`)
    return {}
  }
}

function readPlugin(plugin: unknown): Record<string, string> {
  if (!isRecord(plugin)) return {}
  const { name, description, version, author } = plugin
  return {
    name: textOr(name, ''),
    description: isText(description) ? description : '',
    version: textOr(version, ''),
    author: authorOf(author),
  }
}

/**
 * A blank that stayed would overwrite the good value of the manifest when the details are spread
 * over it.
 */
function withoutBlanks(texts: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== ''))
}

/** A name, or a record with one. */
export function authorOf(author: unknown): string {
  return textOr(isRecord(author) ? author.name : author, '')
}
