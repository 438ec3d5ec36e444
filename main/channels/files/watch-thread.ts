/**
 * Watches files and folders beside the main thread: in a folder of 30,000 files, the first look around would hold up the
 * whole app for half a second and more.
 */
import { relative, sep } from 'node:path'
import { parentPort } from 'node:worker_threads'
import { type FSWatcher, watch } from 'chokidar'
import type { ChannelFileChange } from '../../../window-bridge/channel-files.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isTemporaryFile } from '../../files/write-file-atomically.ts'
import { SKIPPED_FOLDERS, writtenOf } from './file-facts.ts'

const MAX_DEPTH = 5
/** A file is reported once it has stayed the same for so long. */
const SETTLED_MS = 100
const CHECK_INTERVAL_MS = 50

export type WatchOrder = { id: string; watch: { path: string; isFolder: boolean } | null }

export type WatchReport = { id: string } & (
  | { news: 'ready' }
  | { news: 'error'; error: string }
  | ({ news: 'change'; path: string } & Pick<ChannelFileChange, 'kind' | 'size' | 'modifiedAt'>)
)

const watchers = new Map<string, FSWatcher>()
const report = (news: WatchReport) => parentPort!.postMessage(news)

parentPort!.on('message', ({ id, watch: place }: WatchOrder) => {
  watchers.get(id)?.close()
  watchers.delete(id)
  if (place) watchers.set(id, startWatcher(id, place))
})

function startWatcher(id: string, { path: root, isFolder }: NonNullable<WatchOrder['watch']>): FSWatcher {
  const watcher = watch(root, {
    depth: isFolder ? MAX_DEPTH : 0,
    ignoreInitial: true,
    alwaysStat: true,
    followSymlinks: false, // a link may lead out of the folder that was shared
    awaitWriteFinish: { stabilityThreshold: SETTLED_MS, pollInterval: CHECK_INTERVAL_MS },
    ignored: (path) => isIgnored(relative(root, path)),
  })
  for (const kind of ['add', 'change', 'unlink'] as const) {
    watcher.on(kind, (path, stats) => {
      const written = stats && kind !== 'unlink' ? writtenOf(stats) : { size: null, modifiedAt: null }
      report({ id, news: 'change', path, kind, ...written })
    })
  }
  watcher.once('error', (error) => report({ id, news: 'error', error: errorMessage(error) }))
  watcher.on('error', () => {}) // there may be one for each file
  return watcher.once('ready', () => report({ id, news: 'ready' }))
}

/** `path` is the part below the linked folder, which itself may lie in a folder of such a name. */
function isIgnored(path: string): boolean {
  return path.split(sep).some((name) => SKIPPED_FOLDERS.includes(name) || isTemporaryFile(name))
}
