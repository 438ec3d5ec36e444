/**
 * One library of skills for all: what one coding CLI has, the others get, and the main chat and the agents know of it. A skill
 * that is there is never written over, whatever its version.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import type { FSWatcher } from 'chokidar'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { CliSkill, CopyResult } from '../../../window-bridge/skills.ts'
import { type CliDirs, loadAllCliSkills, locateCliDirs } from './cli-skills.ts'
import { copySkillFolder, isTaken, lastChangeIn, removeTemporaryFolders } from './skill-folders.ts'

/** Folds the many changes of one copy into one look. */
const SYNC_DELAY_MS = 100
/** A skill that is still being downloaded would be copied without its scripts. */
const SETTLED_MS = 1_000
/** A skill's own files, and those of its folders. */
const WATCHED_DEPTH = 2
/** Stands in instructions for the skill's own folder. */
const FOLDER_MARK = '$' + '{CLAUDE_SKILL_DIR}'

type CopyOptions = { label: 'propagate' | 'sync'; onlySettled?: boolean }

type Dependencies = { homeFolder: string; now: () => number; log: (message: string) => void }

export class SkillManager {
  readonly #dependencies: Dependencies
  #skills = new Map<string, CliSkill>()
  #watcher: FSWatcher | undefined
  #syncTimer: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- its life

  async initialize(): Promise<void> {
    for (const dir of Object.values(this.getCliDirs())) removeTemporaryFolders(dir)
    this.refresh()
    this.syncAll()
    try {
      await this.#watch()
    } catch (error) {
      this.#dependencies.log(`file watching is disabled: ${errorMessage(error)}`)
    }
  }

  shutdown(): void {
    this.#isClosed = true
    clearTimeout(this.#syncTimer)
    void this.#watcher?.close()
    this.#watcher = undefined
  }

  refresh(): void {
    this.#skills = new Map(loadAllCliSkills(this.getCliDirs()).map((skill) => [skill.name, skill]))
    this.#dependencies.log(`refreshed — ${this.#skills.size} skill(s) loaded`)
  }

  // ---- what it holds

  getCliDirs(): CliDirs {
    return locateCliDirs(this.#dependencies.homeFolder)
  }

  /** By name. */
  getAll(): CliSkill[] {
    return [...this.#skills.values()].sort((one, other) => ORDER.compare(one.name, other.name))
  }

  /** A model leaves out the quotes that some headers have around the name. */
  get(name: string): CliSkill | null {
    const skill = [name, `"${name}"`, `'${name}'`].find((written) => this.#skills.has(written))
    return (skill !== undefined && this.#skills.get(skill)) || null
  }

  /** A line for each skill, for a model; empty without any. Agents that run on a coding CLI open the files themselves. */
  buildManifest({ includePaths }: { includePaths: boolean }): string {
    const lines = this.getAll().map(
      ({ name, description, path }) => `- ${name}: ${description}${includePaths ? ` [${path}]` : ''}`,
    )
    return lines.join('\n')
  }

  /** The instructions, as they were at the last refresh. null without such a skill. */
  invoke(name: string, args?: string): string | null {
    const skill = this.get(name)
    if (!skill) return null
    const folder = dirname(skill.path)
    const text = skill.content.replaceAll(FOLDER_MARK, () => folder)
    // Most skills name their scripts and pages as a coding CLI finds them, which knows the folder.
    const instructions = hasFiles(folder) ? `The files of this skill are in ${folder}.\n\n${text}` : text
    return args?.trim() ? `${instructions}\n${args}` : instructions
  }

  // ---- what it brings from one to the other

  propagate(name: string): CopyResult {
    const skill = this.get(name)
    if (!skill) {
      this.#dependencies.log(`propagate: skill "${name}" not found`)
      return { copied: 0, skipped: 0, failed: 0 }
    }
    const result = this.#copySkillToCliDirs(skill, { label: 'propagate' })
    this.refresh()
    return result
  }

  syncAll(): CopyResult {
    return this.#sync({ label: 'sync' })
  }

  scheduleRefreshAndSync(delayMs = SYNC_DELAY_MS): void {
    if (this.#isClosed) return
    clearTimeout(this.#syncTimer)
    this.#syncTimer = setTimeout(() => {
      this.refresh()
      this.#sync({ label: 'sync', onlySettled: true })
    }, delayMs)
  }

  #sync(options: CopyOptions): CopyResult {
    const total = { copied: 0, skipped: 0, failed: 0 }
    for (const skill of this.getAll()) {
      const { copied, skipped, failed } = this.#copySkillToCliDirs(skill, options)
      total.copied += copied
      total.skipped += skipped
      total.failed += failed
    }
    const { copied, skipped, failed } = total
    if (copied > 0 || failed > 0) {
      this.#dependencies.log(`syncAll: copied=${copied} skipped=${skipped} failed=${failed}`)
      this.refresh()
    }
    return total
  }

  /** Under the name of its folder, which need not be its own. */
  #copySkillToCliDirs(skill: CliSkill, { label, onlySettled }: CopyOptions): CopyResult {
    const { log, now } = this.#dependencies
    const source = dirname(skill.path)
    const targets = Object.values(this.getCliDirs()).map((dir) => join(dir, basename(source)))
    const missing = targets.filter((target) => resolve(target) !== resolve(source) && !isTaken(target))
    const result = { copied: 0, skipped: targets.length - missing.length, failed: 0 }
    if (missing.length === 0) return result
    // A clock that was put back gives changes of the future; these have settled too.
    if (onlySettled && Math.abs(now() - lastChangeIn(source)) < SETTLED_MS) {
      this.scheduleRefreshAndSync(SETTLED_MS)
      return result
    }
    for (const target of missing) {
      try {
        copySkillFolder(source, target)
        result.copied++
        log(`${label}: copied "${skill.name}" to ${target}`)
      } catch (error) {
        result.failed++
        log(`${label}: failed to copy "${skill.name}" to ${target}: ${errorMessage(error)}`)
      }
    }
    return result
  }

  async #watch() {
    const { watch } = await import('chokidar')
    if (this.#isClosed) return
    const dirs = Object.values(this.getCliDirs())
    for (const dir of dirs) mkdirSync(dir, { recursive: true })
    const watcher = watch(dirs, {
      ignoreInitial: true,
      depth: WATCHED_DEPTH,
      ignored: (path) => basename(path).startsWith('.tmp-'),
    })
    watcher.on('all', () => this.scheduleRefreshAndSync())
    watcher.once('ready', () => this.scheduleRefreshAndSync()) // what came while it looked around is not told
    watcher.on('error', (error) => this.#dependencies.log(`watching: ${errorMessage(error)}`))
    this.#watcher = watcher
    this.#dependencies.log(`watching ${dirs.length} skill dir(s)`)
  }
}

/** Others than its instructions. */
function hasFiles(folder: string): boolean {
  try {
    return readdirSync(folder).some((name) => name !== 'SKILL.md' && !name.startsWith('.'))
  } catch {
    return false
  }
}

const ORDER = new Intl.Collator()
