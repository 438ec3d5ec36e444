/** Tells when a file has changed that an agent watches, or when one has come into a folder that it watches. */
import { type FSWatcher, readdirSync, realpathSync, type Stats, statSync, watch } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, matchesGlob } from 'node:path'
import { withoutLineBreaks } from '../../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { TriggerRunRequest } from './trigger-run-request.ts'

/** A download or a copy takes its time, and editors write a file in several steps. */
const SETTLED_AFTER_MS = 1_000
/** A slow drive or network pauses in the middle of a file. */
const SETTLED_AFTER_GROWTH_MS = 5_000
const CHECK_INTERVAL_MS = 400
/** What programs put beside files for themselves: hidden ones, locks of open documents, downloads under way. */
const OF_PROGRAMS = /^(\.|~\$)|\.(crdownload|opdownload|part|partial)$/i
const DOWNLOAD_PAUSE_MS = 60_000
/** A watch ends with its folder. After this time, one that was made anew or is on a drive that came back is found. */
const LOOK_INTERVAL_MS = 5_000

type Watched = {
  /** As the trigger writes it. */
  path: string
  /** Of the names that count, in small letters, such as "*.csv" or the ending alone; all do when one of them is empty. */
  patterns: string[]
}
type Watch = Watched & {
  resolvedPath: string
  /** Of a file alone, as its folder reports it: the path may be a link to a file of another name. */
  fileName: string | undefined
  folder: string
  /** Of the folder. One that takes its place is not watched. */
  identity: string
  watcher: FSWatcher
  /** By the path of the file that has changed and may still be changing. */
  unsettled: Map<string, NodeJS.Timeout>
  /** The names under which Firefox writes them. */
  downloads: Set<string>
  /** In a folder, all that were there from the beginning or have come. */
  names: Set<string>
}
/** What an agent wants watched. */
type Registered = { triggers: AgentConfig['triggers']; places: Map<string, Place> }
/** `seenAt`: until when nothing that came there was missed. `changedAt`: as a folder told it at the last look. */
type Place = { identity: string; seenAt: number; changedAt?: number }
type FileState = { fileExists: boolean; fileMtimeMs?: number; fileSize?: number }

type Dependencies = {
  homeFolder: string
  onEvent: (agentId: string, request: TriggerRunRequest) => void
  log: (message: string) => void
}

export class FileWatches {
  readonly #dependencies: Dependencies
  /** By agent, then by the path that is watched. */
  readonly #watches = new Map<string, Map<string, Watch>>()
  readonly #registered = new Map<string, Registered>()
  #nextLook: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Watches what the agent's triggers name, and nothing else any more. */
  registerTriggers({ id, triggers }: Pick<AgentConfig, 'id' | 'triggers'>): void {
    const wanted = findWatchedPaths(triggers, this.#dependencies.homeFolder)
    const watches = this.#watches.get(id) ?? new Map<string, Watch>()
    for (const [resolvedPath, watch] of watches) {
      if (!wanted.has(resolvedPath) || identify(watch.folder) !== watch.identity) close(watches, watch)
    }
    for (const [resolvedPath, watched] of wanted) {
      const known = watches.get(resolvedPath)
      if (known) Object.assign(known, watched)
      else this.#open(id, resolvedPath, watched, watches)
    }
    if (watches.size > 0) this.#watches.set(id, watches)
    else this.#watches.delete(id)

    const known = this.#registered.get(id)?.places
    const seenAt = Date.now()
    const places = new Map(
      Array.from(wanted.keys(), (path) => [path, known?.get(path) ?? { identity: identify(path), seenAt }]),
    )
    if (places.size > 0) this.#registered.set(id, { triggers, places })
    else this.#registered.delete(id)
    this.#lookLater()
  }

  #lookLater() {
    clearTimeout(this.#nextLook)
    if (this.#registered.size === 0) return
    this.#nextLook = setTimeout(() => void this.#lookAgain(), LOOK_INTERVAL_MS).unref()
  }

  /** One after the other, and the app goes on meanwhile: a network drive that is gone takes long to say so. */
  async #lookAgain() {
    for (const [id, registered] of [...this.#registered]) {
      for (const [path, place] of registered.places) {
        const now = Date.now()
        const stats = await stat(path).catch(() => undefined)
        if (this.#registered.get(id) !== registered) break
        const isSame = identityOf(stats) === place.identity
        place.identity = identityOf(stats)
        if (!isSame) {
          this.registerTriggers({ id, triggers: registered.triggers })
          if (stats) this.#findMissedFiles(id, path, place.seenAt)
        }
        if (stats) place.seenAt = now
        if (!isSame) break // the others are looked at next time
        const watch = this.#watches.get(id)?.get(path)
        if (!stats || !watch || watch.fileName !== undefined || stats.mtimeMs === place.changedAt) continue
        place.changedAt = stats.mtimeMs
        await this.#findUnreportedFiles(id, watch)
      }
    }
    this.#lookLater()
  }

  /** Of what others put on a network drive, such as a scanner, the system tells nothing. */
  async #findUnreportedFiles(agentId: string, watch: Watch) {
    const known = [...watch.names] // the system may tell of others meanwhile
    const names = await readdir(watch.folder).catch(() => null)
    if (!names || this.#watches.get(agentId)?.get(watch.resolvedPath) !== watch) return
    for (const name of new Set(known).difference(new Set(names))) watch.names.delete(name)
    for (const name of names) {
      if (!watch.names.has(name)) this.#handle(agentId, watch, 'rename', name)
    }
  }

  #findMissedFiles(agentId: string, resolvedPath: string, since: number) {
    const watch = this.#watches.get(agentId)?.get(resolvedPath)
    if (!watch || watch.fileName !== undefined) return
    try {
      for (const name of readdirSync(watch.folder)) {
        const changedAt = statSync(join(watch.folder, name), { throwIfNoEntry: false })?.ctimeMs ?? 0
        if (changedAt > since) this.#handle(agentId, watch, 'rename', name)
      }
    } catch (error) {
      this.#dependencies.log(`What is new in ${resolvedPath} can't be told: ${errorMessage(error)}`)
    }
  }

  stopWatchesOf(agentId: string): void {
    this.registerTriggers({ id: agentId, triggers: [] })
  }

  stopAll(): void {
    for (const agentId of [...this.#registered.keys()]) this.stopWatchesOf(agentId)
  }

  /** A file is watched through its folder: the watch of the file itself ends with the first editor that replaces it. */
  #open(agentId: string, resolvedPath: string, watched: Watched, watches: Map<string, Watch>) {
    const { log } = this.#dependencies
    try {
      const stats = statSync(resolvedPath, { throwIfNoEntry: false })
      if (!stats) return log(`File watch path does not exist: ${resolvedPath}`)
      const realPath = realpathSync(resolvedPath)
      const isFile = stats.isFile()
      const fileName = isFile ? basename(realPath) : undefined
      const folder = isFile ? dirname(realPath) : realPath
      const identity = identify(folder)
      const names = new Set(isFile ? [] : readdirSync(folder))
      const watcher = watch(folder)
      const opened: Watch = {
        ...watched,
        resolvedPath,
        fileName,
        folder,
        identity,
        watcher,
        unsettled: new Map(),
        downloads: new Set(),
        names,
      }
      watches.set(resolvedPath, opened)
      watcher.on('change', (eventType, name) => this.#handle(agentId, opened, eventType, name?.toString()))
      watcher.on('error', (error) => {
        log(`File watch of ${resolvedPath} has ended: ${error.message}`)
        close(watches, opened)
      })
    } catch (error) {
      log(`${resolvedPath} is not watched: ${errorMessage(error)}`) // no right to, or the system takes no more watches
    }
  }

  #handle(agentId: string, watch: Watch, eventType: string, reportedName: string | undefined) {
    const { resolvedPath, fileName, patterns, unsettled } = watch
    const isFile = fileName !== undefined
    const name = reportedName ?? fileName
    if (!name || (isFile ? name !== fileName : eventType !== 'rename')) return
    watch.names.add(name)
    if (name.endsWith('.part')) watch.downloads.add(name)
    const smallName = name.toLowerCase() // scanners write "SCAN1.PDF"
    if (!patterns.some((pattern) => isNamedSo(smallName, pattern))) return
    if (!isFile && OF_PROGRAMS.test(name) && !patterns.includes(smallName)) return
    const targetPath = isFile ? resolvedPath : join(resolvedPath, name)
    if (unsettled.has(targetPath)) return
    let state = readState(targetPath)
    let stillSince = performance.now()
    let settledAfterMs = SETTLED_AFTER_MS
    const check = () => {
      const current = readState(targetPath)
      if (current.fileMtimeMs !== state.fileMtimeMs || current.fileSize !== state.fileSize) {
        state = current
        stillSince = performance.now()
        if (!isFile) settledAfterMs = SETTLED_AFTER_GROWTH_MS
      }
      if (performance.now() - stillSince < settledAfterMs) return
      if (!isFile && state.fileSize === 0 && hasDownload(watch)) return
      clearInterval(unsettled.get(targetPath))
      unsettled.delete(targetPath)
      // What was deleted, or has only passed through the folder, is no new file.
      if (!isFile && !state.fileExists) return
      this.#dependencies.onEvent(
        agentId,
        toRunRequest(agentId, watch, { eventType, filename: name, targetPath }, state),
      )
    }
    unsettled.set(targetPath, setInterval(check, CHECK_INTERVAL_MS))
  }
}

function identify(path: string): string {
  try {
    return identityOf(statSync(path))
  } catch {
    return identityOf(undefined)
  }
}

function identityOf(stats: Stats | undefined): string {
  return `${stats?.ino}:${stats?.birthtimeMs}`
}

function close(watches: Map<string, Watch>, { resolvedPath, watcher, unsettled }: Watch) {
  watcher.close()
  for (const timer of unsettled.values()) clearInterval(timer)
  watches.delete(resolvedPath)
}

/** Triggers are stored as they were given: one that makes no sense watches nothing. */
function findWatchedPaths(triggers: unknown, homeFolder: string): Map<string, Watched> {
  const watched = new Map<string, Watched>()
  for (const trigger of Array.isArray(triggers) ? triggers : []) {
    if (!isRecord(trigger) || trigger.type !== 'file_watch' || !trigger.enabled || !isRecord(trigger.config)) continue
    const { path, pattern } = trigger.config
    if (!isText(path) || !path.trim()) continue
    const resolvedPath = path.replace(/^~(?=$|\/)/, () => homeFolder)
    const { patterns = [] } = watched.get(resolvedPath) ?? {}
    watched.set(resolvedPath, { path, patterns: [...patterns, isText(pattern) ? pattern.trim().toLowerCase() : ''] })
  }
  return watched
}

function isNamedSo(name: string, pattern: string): boolean {
  const ending = pattern.replace(/^\*\./, '.')
  return /[*?{]/.test(ending) ? matchesGlob(name, pattern) : name.endsWith(ending)
}

function readState(path: string): FileState {
  try {
    const { mtimeMs, size } = statSync(path)
    return { fileExists: true, fileMtimeMs: Math.round(mtimeMs), fileSize: size }
  } catch {
    return { fileExists: false }
  }
}

/** Firefox keeps the place of a download with an empty file of its name. What a crash has left is no download. */
function hasDownload({ folder, downloads }: Watch): boolean {
  for (const name of downloads) {
    const changedAt = statSync(join(folder, name), { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (Date.now() - changedAt < DOWNLOAD_PAUSE_MS) return true
    downloads.delete(name)
  }
  return false
}

/** The same state of a file is one event, however often the system reports it. */
function toRunRequest(
  agentId: string,
  { path, resolvedPath, fileName }: Watch,
  event: { eventType: string; filename: string; targetPath: string },
  state: FileState,
): TriggerRunRequest {
  const { fileMtimeMs = 'missing', fileSize = 'missing' } = state
  const name = withoutLineBreaks(event.filename) // anybody may have chosen it, and the text is the agent's task
  return {
    text: fileName !== undefined ? `File changed: ${path}` : `New file detected: ${name} in ${path}`,
    dedupeKey: ['file_watch', agentId, event.targetPath, event.eventType, fileMtimeMs, fileSize].join(':'),
    metadata: { triggerType: 'file_watch', watchedPath: path, resolvedPath, ...event, ...state },
  }
}
