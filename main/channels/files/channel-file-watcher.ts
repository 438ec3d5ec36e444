/** Reports what other programs change in the linked files and folders of the channels. */
import { statSync } from 'node:fs'
import { relative, sep } from 'node:path'
import type { FSWatcher } from 'chokidar'
import type { ChannelFile, ChannelFileChange } from '../../../window-bridge/channel-files.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isTemporaryFile } from '../../files/write-file-atomically.ts'
import { subPathIn } from './channel-file-paths.ts'
import { SKIPPED_FOLDERS, writtenOf } from './file-facts.ts'

const MAX_DEPTH = 5
/** A file is reported once it has stayed the same for so long. */
const SETTLED_MS = 100
const CHECK_INTERVAL_MS = 50
/** For so long a change of a path is taken for the app's own, after it has written there. */
const ECHO_MS = 750
const MAX_SELF_WRITES = 256
const SELF_WRITE_LIFE_MS = 5_000

type Listener = (change: ChannelFileChange) => void
type Watch = {
  watcher: Promise<FSWatcher>
  /** Whether it has looked through the folder, or is over. */
  isReady: Promise<void>
  endWaiting: () => void
  listeners: Map<symbol, Listener>
}

type Dependencies = { now: () => number; log: (message: string) => void }

export class ChannelFileWatcher {
  readonly #dependencies: Dependencies
  /** By the id of the channel's file. */
  readonly #watches = new Map<string, Watch>()
  /** When the app has written a path itself. */
  readonly #selfWrites = new Map<string, number>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers the function that ends the subscription. The app's own copies are not watched. */
  subscribe(file: ChannelFile, listener: Listener): () => void {
    const { id, linkPath } = file
    if (file.mode === 'uploaded' || !linkPath) return () => {}
    const watch = this.#watches.get(id) ?? this.#start(file, linkPath)
    const subscription = Symbol(id)
    watch.listeners.set(subscription, listener)
    return () => {
      if (!watch.listeners.delete(subscription) || watch.listeners.size > 0) return
      if (this.#watches.get(id) === watch) this.#watches.delete(id)
      this.#close(watch)
    }
  }

  /** Resolves when no change of it is missed any more. */
  async whenReady(fileId: string): Promise<void> {
    await this.#watches.get(fileId)?.isReady
  }

  /** To be called right after the app has written the path for the channel. */
  recordSelfWrite(path: string, channelId: string): void {
    const time = this.#dependencies.now()
    this.#selfWrites.set(selfWriteKey(path, channelId), time)
    if (this.#selfWrites.size <= MAX_SELF_WRITES) return
    for (const [key, writtenAt] of this.#selfWrites) {
      if (time - writtenAt > SELF_WRITE_LIFE_MS) this.#selfWrites.delete(key)
    }
  }

  closeAll(): void {
    for (const watch of this.#watches.values()) {
      watch.listeners.clear()
      this.#close(watch)
    }
    this.#watches.clear()
    this.#selfWrites.clear()
  }

  #start(file: ChannelFile, linkPath: string): Watch {
    const { promise: isReady, resolve: endWaiting } = Promise.withResolvers<void>()
    const watcher = this.#watch(file, linkPath)
    watcher
      .then((started) => started.once('ready', endWaiting))
      .catch((error) => {
        endWaiting()
        this.#logFailure(linkPath, error)
      })
    const watch = { watcher, isReady, endWaiting, listeners: new Map() }
    this.#watches.set(file.id, watch)
    return watch
  }

  async #watch(file: ChannelFile, linkPath: string): Promise<FSWatcher> {
    const { watch } = await import('chokidar') // needed by those alone who open a channel's files
    const watcher = watch(linkPath, {
      depth: file.mode === 'linked-folder' ? MAX_DEPTH : 0,
      ignoreInitial: true,
      followSymlinks: false, // a link may lead out of the folder that was shared
      awaitWriteFinish: { stabilityThreshold: SETTLED_MS, pollInterval: CHECK_INTERVAL_MS },
      ignored: (path) => isIgnored(relative(linkPath, path)),
    })
    for (const kind of ['add', 'change', 'unlink'] as const) {
      watcher.on(kind, (path) => this.#report(file, { linkPath, path, kind }))
    }
    return watcher.on('error', (error) => this.#logFailure(linkPath, error))
  }

  #report(
    file: ChannelFile,
    { linkPath, path, kind }: { linkPath: string; path: string; kind: ChannelFileChange['kind'] },
  ) {
    const watch = this.#watches.get(file.id)
    if (!watch || this.#isEcho(path, file.channelId)) return
    const stats = kind === 'unlink' ? undefined : statSync(path, { throwIfNoEntry: false })
    const change: ChannelFileChange = {
      channelId: file.channelId,
      fileId: file.id,
      changedRealPath: path,
      changedSubPath: file.mode === 'linked-folder' ? subPathIn(linkPath, path) : null,
      kind,
      ...(stats ? writtenOf(stats) : { size: null, modifiedAt: null }),
    }
    for (const listener of [...watch.listeners.values()]) listener(change)
  }

  #isEcho(path: string, channelId: string): boolean {
    const key = selfWriteKey(path, channelId)
    const writtenAt = this.#selfWrites.get(key)
    if (writtenAt === undefined) return false
    if (this.#dependencies.now() - writtenAt < ECHO_MS) return true
    this.#selfWrites.delete(key)
    return false
  }

  #close({ watcher, endWaiting }: Watch) {
    endWaiting()
    watcher.then((started) => started.close()).catch(() => {}) // one that never started is in the log already
  }

  #logFailure(path: string, error: unknown) {
    this.#dependencies.log(`[channel-files] ${path} is not watched whole: ${errorMessage(error)}`)
  }
}

const selfWriteKey = (path: string, channelId: string) => `${path}|${channelId}`

/** `path` is the part below the linked folder, which itself may lie in a folder of such a name. */
function isIgnored(path: string): boolean {
  return path.split(sep).some((name) => SKIPPED_FOLDERS.includes(name) || isTemporaryFile(name))
}
