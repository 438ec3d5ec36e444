/** What the marketplace lists: gathered from several places of the web, and kept for an hour. */
import { join } from 'node:path'
import type { MarketplaceFetchResult, MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import { isBoolean, isNumber, isRecord, isText, listOf, oneOf, recordOf } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { readBuiltinSkills } from './builtin-skills.ts'
import { fetchCommunityItems } from './community-items.ts'
import type { GitHubFiles } from './github-files.ts'
import { MARKETPLACE_SOURCE_PRIORITY, OFFICIAL_MARKETPLACE_SOURCES } from './marketplace-sources.ts'
import { fetchOfficialItems } from './official-items.ts'

const MARKETPLACE_CACHE_TTL_MS = 3_600_000

type Place = Pick<MarketplaceItem, 'repo' | 'sourcePath'>
type Cache = { timestamp: number; plugins: MarketplaceItem[] }

type Dependencies = { homeFolder: string; files: GitHubFiles; now: () => number; log: (message: string) => void }

export class SkillMarketplace {
  readonly #dependencies: Dependencies
  /**
   * Undefined until a fetch has succeeded or the disk has given a sound cache. Until then each
   * fetch tries the disk again.
   */
  #cache: Cache | undefined
  #builtinItems: MarketplaceItem[] | undefined
  /** The `SKILL.md` of items, by the place they come from. */
  readonly #skillTexts = new Map<string, string>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Answers from the cache while that is fresh, and otherwise asks all places at once. A forced
   * refresh still loads the cache first, since the earlier list is what it falls back on.
   */
  async fetchMarketplace(forceRefresh = false): Promise<MarketplaceFetchResult> {
    const { now, log } = this.#dependencies
    this.#cache ??= this.#readDiskCache()
    const earlier = this.#cache?.plugins ?? []
    if (!forceRefresh && this.#isFresh(this.#cache)) return { plugins: earlier, error: null }
    // Where nothing answers, each waits for its time limit, and the user for the slowest.
    const [community, ...official] = await Promise.all([
      fetchCommunityItems(this.#dependencies),
      ...OFFICIAL_MARKETPLACE_SOURCES.map((source) => settle(this.#fetchOfficial(source))),
    ])
    // Each official answer is settled, so one that fails costs its own items and not those of the
    // others.
    const failures = official.flatMap((answer) => (answer.ok ? [] : [answer.error]))
    for (const failure of failures) log(`Source fetch error: ${failure}`)
    // Official items stand first, then those of the community, then the built-in ones. Between
    // repeats of equal priority, withoutRepeats keeps the earlier.
    const items = [...official.flatMap((answer) => (answer.ok ? answer.value : [])), ...community]
    const plugins = sortItems(withoutRepeats([...items, ...this.#getBuiltinItems()]))
    // An error is reported when there is nothing to show. Otherwise failures are just logged.
    if (plugins.length === 0 && failures.length > 0) return { plugins, error: failures.join('; ') }

    // Without a network the list would stay that poor for an hour.
    if (failures.length === OFFICIAL_MARKETPLACE_SOURCES.length) {
      // Neither cache is touched here, so the next call tries the web again. With 120 items from
      // earlier and 15 now, the 120 are shown; at equal length the new list is.
      return { plugins: earlier.length > plugins.length ? earlier : plugins, error: null }
    }
    this.#cache = { timestamp: now(), plugins }
    this.#writeDiskCache(this.#cache)
    return { plugins, error: null }
  }

  /** Undefined for an item whose text has not been seen. */
  getSkillText(place: Place): string | undefined {
    // Reading the built-in items is what puts their texts into the map. Without this call, a
    // lookup before the first fetch would miss them.
    this.#getBuiltinItems()
    return this.#skillTexts.get(keyOf(place))
  }

  /** Its text is all of it. */
  isBuiltin(place: Place): boolean {
    return this.#getBuiltinItems().some((item) => keyOf(item) === keyOf(place))
  }

  #fetchOfficial(source: { repo: string; category: string }): Promise<MarketplaceItem[]> {
    return fetchOfficialItems(source, {
      ...this.#dependencies,
      keepSkillText: (place, text) => {
        // The bundled text stays, even if a marketplace lists the same place. The check itself
        // loads the built-in items, so they are known before any download is kept.
        if (!this.isBuiltin(place)) this.#skillTexts.set(keyOf(place), text)
      },
    })
  }

  #getBuiltinItems(): MarketplaceItem[] {
    if (!this.#builtinItems) {
      this.#builtinItems = readBuiltinSkills()
      for (const item of this.#builtinItems) this.#skillTexts.set(keyOf(item), item.bundledSkillMd!)
    }
    return this.#builtinItems
  }

  #isFresh(cache: Cache | undefined): cache is Cache {
    // A cache of 3,599,999 ms is fresh and one of 3,600,000 is not. A negative age means that the
    // clock was set back; without that check such a cache could stay fresh for far longer than an
    // hour.
    const age = this.#dependencies.now() - (cache?.timestamp ?? 0)
    return cache !== undefined && age >= 0 && age < MARKETPLACE_CACHE_TTL_MS
  }

  #readDiskCache(): Cache | undefined {
    const file = readJsonFile(this.#cachePath)
    if (!file.ok || !isCache(file.value)) return undefined
    this.#dependencies.log(`Hydrated ${file.value.plugins.length} plugins from disk cache`)
    return file.value
  }

  /**
   * A write that fails is logged and no more, as the list in memory serves this run just as well.
   */
  #writeDiskCache(cache: Cache) {
    try {
      writeFileAtomically(this.#cachePath, JSON.stringify(cache, null, 2))
    } catch (error) {
      this.#dependencies.log(`persistDiskCache error: ${errorMessage(error)}`)
    }
  }

  get #cachePath() {
    return join(this.#dependencies.homeFolder, '.tarvio/cache/skills-registry.json')
  }
}

/**
 * Not the same as the id: with an empty path this key ends in a slash. Use it on both sides of a
 * lookup.
 */
function keyOf({ repo, sourcePath }: Place): string {
  return `${repo}/${sourcePath}`
}

/**
 * The lower number is the higher priority. An equal one does not replace what is known.
 */
function withoutRepeats(items: MarketplaceItem[]): MarketplaceItem[] {
  const kept = new Map<string, MarketplaceItem>()
  for (const item of items) {
    const known = kept.get(item.id)
    if (!known || priorityOf(item) < priorityOf(known)) kept.set(item.id, item)
  }
  return [...kept.values()]
}

/**
 * Sorts in place, which is fine for the new array that withoutRepeats makes. Within a priority
 * more stars come first: 12 against 3 gives 3 - 12 = -9, so the 12 leads. A missing count is taken
 * as 0, and names settle a tie.
 */
function sortItems(items: MarketplaceItem[]): MarketplaceItem[] {
  const names = new Intl.Collator()
  return items.sort(
    (one, other) =>
      priorityOf(one) - priorityOf(other) ||
      (other.stars ?? 0) - (one.stars ?? 0) ||
      names.compare(one.name, other.name),
  )
}

function priorityOf({ source }: MarketplaceItem): number {
  return MARKETPLACE_SOURCE_PRIORITY[source]
}

/**
 * The three fields left out of the type are not asked for, so an item may lack them. A field added
 * here turns away a cache written without it, and the list is then fetched anew.
 */
const isItem = recordOf<Omit<MarketplaceItem, 'stars' | 'bundledSkillMd' | 'installCommand'>>({
  id: isText,
  name: isText,
  description: isText,
  version: isText,
  author: isText,
  marketplace: isText,
  repo: isText,
  sourcePath: isText,
  installName: isText,
  category: isText,
  tags: listOf(isText),
  isSkillMd: isBoolean,
  source: oneOf('official', 'tarvioOfficial', 'voltAgent', 'nightMarket', 'ccSkills', 'github'),
  installType: oneOf('skill-file', 'slash-command', 'mcp-server'),
  repoUrl: isText,
})
const isItems = listOf(isItem)

function isCache(value: unknown): value is Cache {
  return isRecord(value) && isNumber(value.timestamp) && isItems(value.plugins)
}
