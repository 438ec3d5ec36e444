/** Reports what other programs change in the linked files and folders of the channels. */
import type { Worker } from 'node:worker_threads'
import type { ChannelFile, ChannelFileChange } from '../../../window-bridge/channel-files.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { startThread } from '../../start-thread.ts'
import { subPathIn } from './channel-file-paths.ts'
import type { WatchOrder, WatchReport } from './watch-thread.ts'

/** For so long a change of a path is taken for the app's own, after it has written there. */
const ECHO_MS = 750
const MAX_SELF_WRITES = 256
const SELF_WRITE_LIFE_MS = 5_000

type Listener = (change: ChannelFileChange) => void
type Watch = {
  file: ChannelFile & { linkPath: string }
  /** Resolved once it has looked around, or is over. */
  ready: PromiseWithResolvers<void>
  listeners: Map<symbol, Listener>
}

type Dependencies = { now: () => number; log: (message: string) => void }

export class ChannelFileWatcher {
  readonly #dependencies: Dependencies
  /** Runs while there is something to watch. */
  #thread: Worker | undefined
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
    const watch = this.#watches.get(id) ?? this.#start({ ...file, linkPath })
    const subscription = Symbol(id)
    watch.listeners.set(subscription, listener)
    return () => {
      if (watch.listeners.delete(subscription) && watch.listeners.size === 0) this.#end(watch)
    }
  }

  /** Resolves when no change of it is missed any more. */
  async whenReady(fileId: string): Promise<void> {
    await this.#watches.get(fileId)?.ready.promise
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
    for (const { ready, listeners } of this.#watches.values()) {
      listeners.clear()
      ready.resolve()
    }
    this.#watches.clear()
    this.#selfWrites.clear()
    this.#stopThread()
  }

  #start(file: Watch['file']): Watch {
    const watch: Watch = { file, ready: Promise.withResolvers(), listeners: new Map() }
    this.#watches.set(file.id, watch)
    this.#thread ??= this.#startThread()
    this.#order({ id: file.id, watch: { path: file.linkPath, isFolder: file.mode === 'linked-folder' } })
    return watch
  }

  #end({ file: { id }, ready }: Watch) {
    ready.resolve()
    this.#watches.delete(id)
    if (this.#watches.size === 0) this.#stopThread()
    else this.#order({ id, watch: null })
  }

  #startThread(): Worker {
    const thread = startThread(new URL('./watch-thread.ts', import.meta.url))
    thread.on('message', (report: WatchReport) => this.#hear(report))
    thread.on('error', (error) => {
      this.#dependencies.log(`[channel-files] nothing is watched any more: ${errorMessage(error)}`)
      if (this.#thread === thread) this.closeAll()
    })
    return thread
  }

  #stopThread() {
    this.#thread?.terminate()
    this.#thread = undefined
  }

  #order(order: WatchOrder) {
    this.#thread?.postMessage(order)
  }

  #hear(report: WatchReport) {
    const watch = this.#watches.get(report.id)
    if (!watch) return
    const { file, ready, listeners } = watch
    const { id, channelId, linkPath, mode } = file
    if (report.news === 'ready') return ready.resolve()
    if (report.news === 'error') {
      return this.#dependencies.log(`[channel-files] ${linkPath} is not watched whole: ${report.error}`)
    }
    const { path, kind, size, modifiedAt } = report
    if (this.#isEcho(path, channelId)) return
    const changedSubPath = mode === 'linked-folder' ? subPathIn(linkPath, path) : null
    const change = { channelId, fileId: id, changedRealPath: path, changedSubPath, kind, size, modifiedAt }
    for (const listener of [...listeners.values()]) listener(change)
  }

  #isEcho(path: string, channelId: string): boolean {
    const key = selfWriteKey(path, channelId)
    const writtenAt = this.#selfWrites.get(key)
    if (writtenAt === undefined) return false
    if (this.#dependencies.now() - writtenAt < ECHO_MS) return true
    this.#selfWrites.delete(key)
    return false
  }
}

const selfWriteKey = (path: string, channelId: string) => `${path}|${channelId}`
