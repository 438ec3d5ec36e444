/** What the user does with a channel's files. Only the user links files and folders, and only those picked a while ago. */
import { realpathSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { AppWindow } from '../../../desktop/desktop-shell.ts'
import type { ChannelFile } from '../../../window-bridge/channel-files.ts'
import { USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import type { PageCallRegistry } from '../../app/page-calls.ts'
import { pushToWindow } from '../../app/page-pushes.ts'
import type { PickedPaths } from '../../app/picked-paths.ts'
import type { ChannelFileBridge } from './channel-file-bridge.ts'
import type { ChannelFileStore } from './channel-file-store.ts'
import type { ChannelFileWatcher } from './channel-file-watcher.ts'
import { extensionOf, writtenOf } from './file-facts.ts'

type Dependencies = {
  channelFileBridge: ChannelFileBridge
  channelFileStore: ChannelFileStore
  channelFileWatcher: ChannelFileWatcher
  pickedPaths: Pick<PickedPaths, 'isPickedPathGranted'>
}

/**
 * Registers every request on the one registry. Calls that go to the bridge hand back its answer as
 * it comes, while linking and subscribing run in `orError`, which turns a throw into `{ ok: false,
 * error }`.
 */
export function answerChannelFileRequests(calls: PageCallRegistry, dependencies: Dependencies): void {
  const { answer, answerWindow } = calls
  const { channelFileBridge: bridge } = dependencies
  // The page supplies only the channel. The acting member is set here, so no argument from a page
  // can make a call run as another member.
  const asUser = (channelId: string) => ({ agentId: USER_MEMBER_ID, channelId })

  answer('tarvio:channel-files-list', (channelId) => bridge.listFiles(asUser(channelId)))
  answer('tarvio:channel-files-read', (channelId, fileId, maxBytes) =>
    bridge.readFile({ ...asUser(channelId), fileId, maxBytes }),
  )
  answer('tarvio:channel-files-write', (channelId, fileId, content, version) =>
    bridge.writeFile({ ...asUser(channelId), fileId, content, version }),
  )
  answer('tarvio:channel-files-attach', (channelId, name, content) =>
    bridge.attachFile({ ...asUser(channelId), name, content }),
  )
  answer('tarvio:channel-files-unlink', (channelId, fileId) => bridge.unlinkFile({ ...asUser(channelId), fileId }))
  answer('tarvio:channel-files-list-folder', (channelId, folderId, subPath) =>
    bridge.listFolderEntries({ ...asUser(channelId), folderId, subPath }),
  )
  answer('tarvio:channel-files-read-folder-entry', (channelId, folderId, subPath, maxBytes) =>
    bridge.readFolderEntry({ ...asUser(channelId), folderId, subPath, maxBytes }),
  )
  answer('tarvio:channel-files-write-folder-entry', (channelId, folderId, subPath, content, version) =>
    bridge.writeFolderEntry({ ...asUser(channelId), folderId, subPath, content, version }),
  )

  answer('tarvio:channel-files-link-file', (...link) => orError(() => linkPath(dependencies, 'linked-file', ...link)))
  answer('tarvio:channel-files-link-folder', (...link) =>
    orError(() => linkPath(dependencies, 'linked-folder', ...link)),
  )

  const subscriptions = new ChannelFileSubscriptions(dependencies)
  // The answer comes only after `subscribe` has resolved, so a page that gets `ok: true` is
  // already being told of changes.
  answerWindow('tarvio:channel-files-subscribe', (window, channelId) =>
    orError(async () => {
      requireText(channelId, 'channelId is required.')
      await subscriptions.subscribe(window, channelId)
      return {}
    }),
  )
  // The channel needs no check here, because one that was never subscribed finds no entry and
  // nothing happens.
  answerWindow('tarvio:channel-files-unsubscribe', (window, channelId) =>
    orError(() => {
      subscriptions.unsubscribe(window, channelId)
      return {}
    }),
  )
}

/**
 * Checks run from cheap to specific, and the row is created last, so a refused link leaves nothing
 * in the store. Every refusal is a throw, which `orError` turns into the answer.
 */
function linkPath(
  { channelFileStore, pickedPaths }: Dependencies,
  mode: 'linked-file' | 'linked-folder',
  channelId: string,
  path: string,
  displayName?: string,
): { file: ChannelFile } {
  const isFolder = mode === 'linked-folder'
  requireText(channelId, 'channelId is required.')
  requireText(path, 'absolutePath is required.')
  // With `throwIfNoEntry: false` a missing path gives undefined and gets its own message. Other
  // failures, such as denied access, still throw.
  const stats = statSync(path, { throwIfNoEntry: false })
  if (!stats) throw new Error('Path does not exist on disk.')
  if (isFolder && !stats.isDirectory()) throw new Error('Path is not a directory.')
  if (!isFolder && !stats.isFile()) throw new Error('Path is not a regular file.')
  // Symbolic links are resolved before the grant is checked, so a link is judged by its target.
  // The same form is stored as `linkPath`, which lets the comparison below recognise a target that
  // was picked by another route.
  const realPath = realpathSync(path)
  if (!pickedPaths.isPickedPathGranted(realPath)) {
    const kind = isFolder ? 'folder' : 'file'
    throw new Error(`Link ${kind} path must be selected with the ${kind} picker first.`)
  }
  // Only this channel's files without a parent are compared, so the same path may still be linked
  // in another channel.
  const linked = channelFileStore.listChannelFiles(channelId).find((file) => file.linkPath === realPath)
  if (linked) throw new Error(`"${linked.name}" is already in this channel.`)
  // A display name of only blanks trims to an empty string and falls back to the last part of the
  // path. For a root such as "/" that part is empty too, so the whole path becomes the name.
  const name = (typeof displayName === 'string' && displayName.trim()) || basename(realPath) || realPath
  const written = writtenOf(stats)
  // The store may number the name if it is taken, so the returned file can be called something
  // other than `name`.
  const file = channelFileStore.createLinkedChannelFile({
    channelId,
    mode,
    name,
    ext: isFolder ? null : extensionOf(name),
    size: isFolder ? 0 : written.size,
    modifiedAt: written.modifiedAt,
    linkPath: realPath,
    createdBy: USER_MEMBER_ID,
  })
  return { file }
}

/**
 * Ends one listener's subscription at the watcher.
 */
type Off = () => void

/** Which windows hear of changes in which channels' linked files. */
class ChannelFileSubscriptions {
  readonly #dependencies: Pick<Dependencies, 'channelFileStore' | 'channelFileWatcher'>
  /** By window, then by channel. */
  readonly #windows = new Map<number, Map<string, Off[]>>()

  constructor(dependencies: Pick<Dependencies, 'channelFileStore' | 'channelFileWatcher'>) {
    this.#dependencies = dependencies
  }

  /** Resolves when no change is missed any more. */
  async subscribe(window: AppWindow, channelId: string): Promise<void> {
    const { channelFileStore, channelFileWatcher } = this.#dependencies
    // The list is taken once. A file linked later is not watched for this window until it
    // subscribes to the channel again, which replaces the earlier set.
    const files = channelFileStore.listChannelFiles(channelId)
    const subscriptions = files.map((file) =>
      channelFileWatcher.subscribe(file, (change) => {
        if (!window.gone) pushToWindow(window, 'tarvio:channel-files-changed', change)
      }),
    )
    this.unsubscribe(window, channelId) // only now, so that what both hold is watched on
    // Must follow `unsubscribe`, which deletes the channel's entry, and precede the wait, so that
    // an unsubscribe arriving meanwhile finds these functions and ends them.
    this.#channelsOf(window).set(channelId, subscriptions)
    // A watch that is ended while it is still starting also resolves its promise, so an early
    // unsubscribe can't leave this waiting for ever.
    await Promise.all(files.map(({ id }) => channelFileWatcher.whenReady(id)))
  }

  /**
   * The window's map stays even when its last channel goes. `#channelsOf` then finds it again and
   * doesn't add a second 'closed' handler.
   */
  unsubscribe(window: AppWindow, channelId: string): void {
    const channels = this.#windows.get(window.id)
    for (const off of channels?.get(channelId) ?? []) off()
    channels?.delete(channelId)
  }

  #channelsOf(window: AppWindow): Map<string, Off[]> {
    const known = this.#windows.get(window.id)
    if (known) return known
    const channels = new Map<string, Off[]>()
    this.#windows.set(window.id, channels)
    // The handler holds the same map that later subscriptions are added to, so it ends those too.
    // Replacing the map instead of changing it would leave them running.
    window.on('closed', () => {
      for (const off of [...channels.values()].flat()) off()
      this.#windows.delete(window.id)
    })
    return channels
  }
}

/**
 * Blank text passes; only non-strings and the empty string are refused.
 */
function requireText(value: unknown, otherwise: string): void {
  if (typeof value !== 'string' || !value) throw new Error(otherwise)
}

/**
 * `run` is called and awaited inside the `try`, so a synchronous throw and a rejected promise end
 * alike. The value's fields are spread beside `ok`, so a value must not have an `ok` of its own.
 */
async function orError<Value extends object>(run: () => Value | Promise<Value>): Promise<Result<Value>> {
  try {
    return { ok: true, ...(await run()) }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}
