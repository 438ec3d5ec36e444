/**
 * One library of skills for all: what one coding CLI has, the others get, and the main chat and the agents know of it. A skill
 * that is there is never written over, whatever its version.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import type { FSWatcher } from 'chokidar'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { CliSkill, CopyResult } from '../../../window-bridge/skills.ts'
import { threadAnswer } from '../../thread-answer.ts'
import { type CliDirs, loadAllCliSkills, locateCliDirs } from './cli-skills.ts'
import type { CopyOutcome, CopyTask } from './copy-skills-thread.ts'
import { isTaken, removeTemporaryFolders } from './skill-folders.ts'

/** Folds the many changes of one copy into one look. */
const SYNC_DELAY_MS = 100
const UNSETTLED_DELAY_MS = 1_000
/** A skill's own files, and those of its folders. */
const WATCHED_DEPTH = 2
/** Stands in instructions for the skill's own folder. */
const FOLDER_MARK = '$' + '{CLAUDE_SKILL_DIR}'

type CopyOptions = { label: 'propagate' | 'sync'; onlySettled?: boolean }

type Dependencies = { homeFolder: string; log: (message: string) => void }

export class SkillManager {
  readonly #dependencies: Dependencies
  #skills = new Map<string, CliSkill>()
  #watcher: FSWatcher | undefined
  #syncTimer: NodeJS.Timeout | undefined
  readonly #closing = new AbortController()
  #allBefore: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- its life

  async initialize(): Promise<void> {
    for (const dir of Object.values(this.getCliDirs())) removeTemporaryFolders(dir)
    this.refresh()
    await this.syncAll()
    try {
      await this.#watch()
    } catch (error) {
      this.#dependencies.log(`file watching is disabled: ${errorMessage(error)}`)
    }
  }

  shutdown(): void {
    this.#closing.abort()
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

  async propagate(name: string): Promise<CopyResult> {
    const skill = this.get(name)
    if (!skill) {
      this.#dependencies.log(`propagate: skill "${name}" not found`)
      return { copied: 0, skipped: 0, failed: 0 }
    }
    const result = await this.#copy([skill], { label: 'propagate' })
    this.refresh()
    return result
  }

  syncAll(): Promise<CopyResult> {
    return this.#sync({ label: 'sync' })
  }

  scheduleRefreshAndSync(delayMs = SYNC_DELAY_MS): void {
    if (this.#closing.signal.aborted) return
    clearTimeout(this.#syncTimer)
    this.#syncTimer = setTimeout(() => {
      this.refresh()
      this.#sync({ label: 'sync', onlySettled: true }).catch((error) => {
        if (!this.#closing.signal.aborted) this.#dependencies.log(`sync: ${errorMessage(error)}`)
      })
    }, delayMs)
  }

  async #sync(options: CopyOptions): Promise<CopyResult> {
    const result = await this.#copy(this.getAll(), options)
    const { copied, skipped, failed } = result
    if (copied > 0 || failed > 0) {
      this.#dependencies.log(`syncAll: copied=${copied} skipped=${skipped} failed=${failed}`)
      this.refresh()
    }
    return result
  }

  /** One after the other, or a skill would be copied twice. */
  #copy(skills: CliSkill[], options: CopyOptions): Promise<CopyResult> {
    const turn = this.#allBefore.then(() => this.#copyMissing(skills, options))
    this.#allBefore = turn.catch(() => {})
    return turn
  }

  /** Under the name of its folder, which need not be its own. */
  async #copyMissing(skills: CliSkill[], { label, onlySettled = false }: CopyOptions): Promise<CopyResult> {
    const { log } = this.#dependencies
    const dirs = Object.values(this.getCliDirs())
    const copies = skills.flatMap(({ name, path }) => {
      const source = dirname(path)
      return dirs.map((dir) => ({ name, source, target: join(dir, basename(source)) }))
    })
    const missing = copies.filter(({ source, target }) => resolve(target) !== resolve(source) && !isTaken(target))
    const result = { copied: 0, skipped: copies.length - missing.length, failed: 0 }
    if (missing.length === 0) return result

    const task: CopyTask = { copies: missing, onlySettled }
    const thread = new URL('./copy-skills-thread.ts', import.meta.url)
    const outcomes = await threadAnswer<CopyOutcome[]>(thread, { workerData: task }, this.#closing.signal)
    for (const { name, target, ...outcome } of outcomes) {
      if (outcome.state === 'copied') {
        result.copied++
        log(`${label}: copied "${name}" to ${target}`)
      } else if (outcome.state === 'failed') {
        result.failed++
        log(`${label}: failed to copy "${name}" to ${target}: ${outcome.error}`)
      }
    }
    if (outcomes.some(({ state }) => state === 'unsettled')) this.scheduleRefreshAndSync(UNSETTLED_DELAY_MS)
    return result
  }

  async #watch() {
    const { watch } = await import('chokidar')
    if (this.#closing.signal.aborted) return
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
