/** What others have collected. A source that fails has no items, and the others stand. */
import type { InstallType, MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import { type GitHubFiles, parseJson } from './github-files.ts'
import { CURATED_LIST, SEARCHED_TOPICS, SECOND_MARKETPLACE, SKILL_FOLDERS } from './marketplace-sources.ts'
import { newItem, plainPath, textOr, toInstallName } from './new-item.ts'
import { authorOf } from './official-items.ts'
import { parseReadmeSkillLinks } from './readme-links.ts'

/**
 * Gathers marketplace items from four sources at once and joins them into one list. Each source
 * has a function that asks GitHub through the shared GitHubFiles, checks the untyped answer field
 * by field, and builds items from what passes. Failures are thrown inside a source and caught in
 * one place, fetchCommunityItems, which logs them and puts an empty list in their stead. Two of
 * the sources fall back on a second place when the first yields nothing.
 */
const MAX_FOUND = 50

type Dependencies = { files: GitHubFiles; log: (message: string) => void }

export async function fetchCommunityItems({ files, log }: Dependencies): Promise<MarketplaceItem[]> {
  const sources: [name: string, fetchItems: () => Promise<MarketplaceItem[]>][] = [
    [CURATED_LIST.publisher, () => fetchCuratedSkillList(files)],
    ['NightMarket', () => fetchSecondMarketplace(files, log)],
    ['ClaudeCodeSkills', () => fetchRepoSkillListing(files)],
    ['GitHub topic search', () => searchSkillTopics(files)],
  ]
  // The catch sits on each promise and not on Promise.all, which would reject as a whole at the
  // first failure.
  const found = sources.map(([name, fetchItems]) =>
    fetchItems().catch((error) => {
      log(`${name} fetch error: ${errorMessage(error)}`)
      return []
    }),
  )
  // Promise.all keeps the order of the sources, whichever answers first.
  return (await Promise.all(found)).flat()
}

async function fetchCuratedSkillList(files: GitHubFiles): Promise<MarketplaceItem[]> {
  const { repo, source, publisher } = CURATED_LIST
  const text = await readReadme(files, repo)
  return parseReadmeSkillLinks(text, { source, category: publisher, marketplace: publisher })
}

async function fetchSecondMarketplace(files: GitHubFiles, log: (message: string) => void): Promise<MarketplaceItem[]> {
  const repo = SECOND_MARKETPLACE
  const category = 'Night Market'
  const { ok, body } = await files.read(repo, '.claude-plugin/marketplace.json')
  // Three outcomes: the parsed value, null when the file could not be had, and undefined when it
  // is no JSON. Only the last is logged, but the first two can also leave no entries, and then the
  // README is tried.
  const manifest = ok ? parseJson(body) : null
  if (manifest === undefined) log('NightMarket manifest parse error')
  const entries = isRecord(manifest) && Array.isArray(manifest.plugins) ? manifest.plugins.filter(isRecord) : []
  // An entry without a name is dropped and the rest stay. The path decides the type:
  // "commands/foo" and "my-command" become slash commands, while "plugins/commands/foo" stays a
  // skill file, as the pattern looks only at the start and the end.
  const items = entries.flatMap(({ name, source, description, author }) => {
    if (!isText(name) || !name) return []
    const path = plainPath(textOr(source, name))
    return newItem({
      id: `${repo}/${path}`,
      name,
      description: isText(description) ? description : '',
      author: authorOf(author) || 'Night Market',
      marketplace: textOr(isRecord(manifest) && manifest.name, 'Claude Night Market'),
      repo,
      sourcePath: path,
      installName: toInstallName(name),
      category,
      isSkillMd: false,
      source: 'nightMarket',
      installType: /^commands?\/|commands?$/i.test(path) ? 'slash-command' : 'skill-file',
    })
  })
  if (items.length > 0) return items
  // A missing README throws here, so the source counts as failed only after both places have been
  // tried.
  const readme = await readReadme(files, repo)
  return parseReadmeSkillLinks(readme, { source: 'nightMarket', category, marketplace: 'Claude Night Market' })
}

/** A repository whose folders are skills. */
async function fetchRepoSkillListing(files: GitHubFiles): Promise<MarketplaceItem[]> {
  const repo = SKILL_FOLDERS
  // The root is asked only when `skills` holds no usable folder. A refused answer counts as an
  // empty folder, so this source can end with no items and no line in the log; only a request that
  // rejects is logged.
  for (const folder of ['skills', '']) {
    const { ok, body } = await files.ask(`/repos/${repo}/contents/${folder}`)
    const entries = ok ? parseJson(body) : null
    // GitHub answers with an array for a folder and with an object for a single file, hence the
    // check. Files between the folders are skipped.
    const items = (Array.isArray(entries) ? entries.filter(isRecord) : []).flatMap(({ type, name, path }) => {
      if (type !== 'dir' || !isText(name) || !isText(path)) return []
      return newItem({
        id: `${repo}/${path}`,
        name,
        description: `Claude Code skill from ${repo}`,
        author: repo.split('/')[0]!,
        marketplace: 'Claude Code Skills',
        repo,
        sourcePath: path,
        installName: toInstallName(name),
        category: 'Community',
        isSkillMd: true,
        source: 'ccSkills',
      })
    })
    if (items.length > 0) return items
  }
  return []
}

/** The repositories with the most stars, whichever of the topics they have. */
async function searchSkillTopics(files: GitHubFiles): Promise<MarketplaceItem[]> {
  const answers = SEARCHED_TOPICS.map((topic) =>
    files.ask(`/search/repositories?q=topic:${topic}&sort=stars&order=desc&per_page=${MAX_FOUND}`),
  )
  // Keyed by the full name of the repository, so that one found under two topics is listed once.
  const items = new Map<string, MarketplaceItem>()
  for (const { ok, status, body } of await Promise.all(answers)) {
    // One refused topic fails the whole search, also when others have answered; the log then shows
    // the bare status, such as 403.
    if (!ok) throw new Error(`${status}`)
    const answer = parseJson(body)
    const found = isRecord(answer) && Array.isArray(answer.items) ? answer.items.filter(isRecord) : []
    for (const item of found.flatMap(foundItem)) items.set(item.id, item)
  }
  // Each topic brings up to 50, so two topics may give 100 different ones; they are ranked
  // together before the cut, and a topic with few stars may vanish entirely.
  return [...items.values()].sort((one, other) => other.stars! - one.stars!).slice(0, MAX_FOUND)
}

/**
 * Answers a list of one or none, so that flatMap drops a repository without a usable name.
 */
function foundItem(repository: Record<string, unknown>): MarketplaceItem[] {
  const { full_name: repo, name, description, topics, owner, stargazers_count: stars, html_url: repoUrl } = repository
  if (!isText(repo) || !isText(name)) return []
  const installType = installTypeOf(name, Array.isArray(topics) ? topics : [])
  const item = newItem({
    id: repo,
    name,
    description: isText(description) ? description : '',
    author: textOr(isRecord(owner) && owner.login, repo.split('/')[0]!),
    marketplace: 'GitHub',
    repo,
    sourcePath: '',
    installName: toInstallName(name),
    category: installType === 'mcp-server' ? 'MCP Servers' : 'Community',
    isSkillMd: installType === 'skill-file',
    source: 'github',
    installType,
    stars: isNumber(stars) ? stars : 0,
    ...(isText(repoUrl) && { repoUrl }),
  })
  return [item]
}

function installTypeOf(name: string, topics: unknown[]): InstallType {
  // Topics must match exactly, while the name need only contain the type. The order decides when
  // both fit: "slash-command-kit" with the topic "mcp-server" becomes an MCP server.
  const special = (['mcp-server', 'slash-command'] as const).find(
    (type) => topics.includes(type) || name.toLowerCase().includes(type),
  )
  return special ?? 'skill-file'
}

async function readReadme(files: GitHubFiles, repo: string): Promise<string> {
  // A refused answer comes back with `ok` false and does not reject, so it has to be turned into
  // an error here for the callers' fallback to end in the log.
  const { ok, status, body } = await files.read(repo, 'README.md')
  if (!ok) throw new Error(`${repo} has no README (${status})`)
  return body
}
