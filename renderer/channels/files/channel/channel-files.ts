/**
 * The files of one channel as the user looks at them: the list, the linked folders that are open, and the text that is edited.
 * Agents and other programs work on the same files; the main process tells when they have changed something.
 */
import { create } from 'zustand'
import { looksBinary, PROBE_BYTES } from '../../../../window-bridge/binary-text.ts'
import { withoutWaiting } from '../../../../window-bridge/bridge-transport.ts'
import type {
  ChannelFile,
  ChannelFileChange,
  ChannelFileText,
  ChannelFileWritten,
  FolderEntry,
} from '../../../../window-bridge/channel-files.ts'
import { errorMessage, type Result } from '../../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../../window-bridge/tarvio-bridge.ts'
import { encodingOf } from '../../../../window-bridge/text-encoding.ts'
import {
  type EditedText,
  editText,
  keepUnsaved,
  noteSaved,
  rereadText,
  textForFile,
  type UnsavedTexts,
} from '../edited-text.ts'
import { extOf, isBinaryExt, isImageExt, parentOf, sortEntries } from '../file-kinds.ts'

/**
 * Changes that follow each other faster than this lead to one refresh.
 */
const REFRESH_DEBOUNCE_MS = 200
/** The main process reads no more of a file. */
const MAX_READ_BYTES = 1_048_576
/** The whole app stands still while a larger text comes out of the page. */
const MAX_UPLOAD_BYTES = 25_000_000

/**
 * Each choice makes a new object, even of the same file. Code that has waited compares by identity
 * to learn whether its choice still stands.
 */
export type FileSelection =
  | { kind: 'file'; fileId: string }
  /** In the linked folder `fileId`. */
  | { kind: 'folder-entry'; fileId: string; subPath: string; entry: FolderEntry }

/**
 * `edited` belongs to `selection`: each new choice clears it until the text has been read.
 */
type ChannelFilesState = {
  files: ChannelFile[]
  /** By `levelKey`, like the entries. */
  expandedFolders: ReadonlySet<string>
  /**
   * A missing key means that the level has not been read. Closing a folder keeps its entries.
   */
  folderContents: Record<string, FolderEntry[]>
  selection: FileSelection | null
  edited: EditedText | null
  /** `edited` is only the start of the file, and cannot be saved in its place. */
  contentTruncated: boolean
  /** Something is being uploaded or linked. */
  busy: boolean
  /**
   * Empty when there is nothing to tell. Choosing a file clears it, and so does a successful read
   * of the list.
   */
  error: string
}

/**
 * The promises do not reject when a bridge call fails; the message goes to `error`. That is why
 * the views can drop them with `void`.
 */
type ChannelFilesActions = {
  /** Returns the function that ends it. */
  follow(): () => void
  /**
   * A linked folder is also opened or closed by this.
   */
  selectFile(file: ChannelFile): Promise<void>
  selectFolderEntry(folderId: string, subPath: string, entry: FolderEntry): Promise<void>
  edit(text: string): void
  revert(): Promise<void>
  /** Over what others have written since, only when the user says so. */
  save(overOthers?: boolean): Promise<void>
  keepEditing(): void
  upload(file: File): Promise<void>
  linkFile(): Promise<void>
  linkFolder(): Promise<void>
  unlink(file: ChannelFile): Promise<void>
}

/**
 * The part of the bridge that the store uses; a further call has to be named here first.
 */
type Bridge = Pick<
  TarvioBridge,
  | 'channelFilesList'
  | 'channelFilesListFolder'
  | 'channelFilesRead'
  | 'channelFilesReadFolderEntry'
  | 'channelFilesWrite'
  | 'channelFilesWriteFolderEntry'
  | 'channelFilesAttach'
  | 'channelFilesLinkFile'
  | 'channelFilesLinkFolder'
  | 'channelFilesUnlink'
  | 'channelFilesSubscribe'
  | 'channelFilesUnsubscribe'
  | 'onChannelFilesChanged'
  | 'attachFiles'
  | 'selectDirectory'
>

/** Of one level of a linked folder. The folder itself is the empty sub-path. */
export const levelKey = (folderId: string, subPath: string) => `${folderId}::${subPath}`

/**
 * The key in `unsaved`. A file of the channel gives `id::` and an entry gives `id::docs/a.md`, so
 * entries of different folders do not collide.
 */
const keyOf = (selection: FileSelection) =>
  levelKey(selection.fileId, selection.kind === 'file' ? '' : selection.subPath)

/**
 * `unsaved` belongs to the caller and is changed in place, which lets typed text outlive the
 * store. Creating the store reads nothing; `follow` starts that.
 */
export function createChannelFiles(bridge: Bridge, channelId: string, unsaved: UnsavedTexts) {
  const useFiles = create<ChannelFilesState & ChannelFilesActions>((set, get) => {
    // A failed read also empties the list, so no files are shown that may be gone.
    async function loadList() {
      const listed = await orError(bridge.channelFilesList(channelId))
      set(listed.ok ? { files: sortFiles(listed.files), error: '' } : { files: [], error: listed.error })
    }

    async function loadLevel(folderId: string, subPath: string) {
      // The linked folder itself is asked for without a sub-path, not with an empty one.
      const listed = await orError(bridge.channelFilesListFolder(channelId, folderId, subPath || undefined))
      if (!listed.ok) return set({ error: listed.error })
      const level = { [levelKey(folderId, subPath)]: sortEntries(listed.entries) }
      // `folderContents` is read after the wait, because several levels can load side by side and
      // an older copy would drop the others.
      set({ folderContents: { ...get().folderContents, ...level } })
    }

    async function toggleLevel(folderId: string, subPath: string) {
      const key = levelKey(folderId, subPath)
      const { expandedFolders, folderContents } = get()
      // A copy, since subscribers notice a changed set only by its identity.
      const expanded = new Set(expandedFolders)
      // `delete` returns true if the key was there, which means the level was open.
      const isClosing = expanded.delete(key)
      if (!isClosing) expanded.add(key)
      set({ expandedFolders: expanded })
      // Entries kept from an earlier opening are shown again without another read.
      if (!isClosing && !folderContents[key]) await loadLevel(folderId, subPath)
    }

    function select(selection: FileSelection | null) {
      const { selection: before } = get()
      // Whoever chooses the open file once more wants its own text back.
      if (selection && before && keyOf(before) === keyOf(selection)) unsaved.delete(keyOf(selection))
      // All in one `set`, because the subscriber below files `edited` under the key of
      // `selection`. A state with the new selection and the old text would store that text under
      // the wrong file.
      set({ selection, edited: null, contentTruncated: false })
    }

    /** What the user has typed stays. */
    async function loadSelected() {
      const { selection, files } = get()
      // Also ends here when the selected file is no longer in the list.
      if (!selection || !isText(selection, files)) return
      const { fileId } = selection
      const read: Result<ChannelFileText> = await orError(
        selection.kind === 'file'
          ? bridge.channelFilesRead(channelId, fileId, MAX_READ_BYTES)
          : bridge.channelFilesReadFolderEntry(channelId, fileId, selection.subPath, MAX_READ_BYTES),
      )
      // The user may have chosen something else during the read, and this text must not land
      // there.
      if (get().selection !== selection) return
      if (!read.ok) return set({ error: read.error })
      // Looked up after the wait, so that what was typed meanwhile counts. Right after a choice
      // `edited` is null, and the text kept from an earlier visit takes its place.
      const known = get().edited ?? unsaved.get(keyOf(selection)) ?? null
      // If `a` was saved, `ab` is typed and the file now holds `c`, the text stays `ab`, `saved`
      // becomes `c` and the version becomes empty. Without unsaved typing, the text just read is
      // taken as it is.
      const edited = rereadText(known, editText(read.content, read.version ?? ''))
      set({ edited, contentTruncated: read.truncated })
    }

    async function refresh(changes: ChannelFileChange[]) {
      // Comes first, because `loadSelected` looks in the list to see whether the file is still
      // there.
      await loadList()
      const changed = new Set(changes.map(({ fileId }) => fileId))
      // Includes closed levels, as their kept entries would otherwise be out of date at the next
      // opening.
      for (const key of Object.keys(get().folderContents)) {
        const [folderId, subPath] = splitKey(key)
        if (changed.has(folderId)) void loadLevel(folderId, subPath)
      }
      const { selection } = get()
      // With `docs/a.md` of folder `f` selected, a change in `f` counts if its sub-path is
      // `docs/a.md` or null, but not if it is `docs/b.md`.
      const concernsSelected = changes.some(
        ({ fileId, changedSubPath }) =>
          fileId === selection?.fileId &&
          (selection.kind === 'file' || changedSubPath === null || changedSubPath === selection.subPath),
      )
      if (concernsSelected) await loadSelected()
    }

    /** One upload or link at a time. Its list is read anew, unless the user has thought better of it. */
    async function whileBusy(add: () => Promise<Result | null>) {
      // A second call is dropped, not queued.
      if (get().busy) return
      set({ busy: true })
      // What `add` throws, such as the message about a file that is too large, takes the same
      // shape as a failed bridge call.
      const added = await add().catch((error) => ({ ok: false as const, error: errorMessage(error) }))
      // Null, after a cancelled choice, passes both branches and changes neither list nor error.
      if (added?.ok) await loadList()
      else if (added) set({ error: added.error })
      set({ busy: false })
    }

    return {
      files: [],
      expandedFolders: new Set(),
      folderContents: {},
      selection: null,
      edited: null,
      contentTruncated: false,
      busy: false,
      error: '',

      follow() {
        let timer: ReturnType<typeof setTimeout> | undefined
        let changes: ChannelFileChange[] = []
        const ignore = bridge.onChannelFilesChanged((change) => {
          if (change?.channelId !== channelId) return
          changes.push(change)
          // Each change starts the wait again: changes at 0, 150 and 300 ms lead to one refresh at
          // 500 ms.
          clearTimeout(timer)
          timer = setTimeout(() => {
            void refresh(changes)
            // A new array, not an emptied one, because `refresh` still reads the old one after its
            // first wait.
            changes = []
          }, REFRESH_DEBOUNCE_MS)
        })
        void loadList()
        withoutWaiting(bridge.channelFilesSubscribe(channelId))
        return () => {
          // Otherwise a refresh that is already planned would still run after the end.
          clearTimeout(timer)
          ignore()
          withoutWaiting(bridge.channelFilesUnsubscribe(channelId))
        }
      },

      async selectFile({ id, mode }) {
        set({ error: '' })
        // Has to precede the reading, since `loadSelected` takes the selection from the state.
        select({ kind: 'file', fileId: id })
        await (mode === 'linked-folder' ? toggleLevel(id, '') : loadSelected())
      },
      async selectFolderEntry(folderId, subPath, entry) {
        set({ error: '' })
        select({ kind: 'folder-entry', fileId: folderId, subPath, entry })
        await (entry.isDirectory ? toggleLevel(folderId, subPath) : loadSelected())
      },

      edit(text) {
        const { edited } = get()
        // Does nothing until the file has been read. The new object also makes the subscriber keep
        // the text in `unsaved`.
        if (edited) set({ edited: { ...edited, text } })
      },
      async revert() {
        const { edited } = get()
        // Text equal to `saved` no longer counts as unsaved, so the kept copy is dropped and the
        // read below may replace the text with what the file holds now.
        if (edited) set({ edited: { ...edited, text: edited.saved } })
        await loadSelected()
      },
      keepEditing() {
        const { edited } = get()
        // Text and version stay, so the next plain save sends the same version again.
        if (edited) set({ edited: { ...edited, isRefused: false } })
      },
      async save(overOthers) {
        const { selection, edited, contentTruncated } = get()
        // Also drops a second save while the first is under way.
        if (!selection || !edited || edited.isSaving || contentTruncated) return
        const { fileId } = selection
        const content = textForFile(edited)
        // The version says from which state of the file the text was made. Saving over others
        // sends none.
        const version = overOthers ? undefined : edited.version
        set({ edited: { ...edited, isSaving: true, isRefused: false } })
        const written: ChannelFileWritten = await orError<object>(
          selection.kind === 'file'
            ? bridge.channelFilesWrite(channelId, fileId, content, version)
            : bridge.channelFilesWriteFolderEntry(channelId, fileId, selection.subPath, content, version),
        )
        // A refusal is no error message: it opens the question in the editor.
        const isRefused = !written.ok && written.reason === 'changed'
        if (!written.ok && !isRefused) set({ error: written.error })
        // The text as it was sent. If `ab` is being saved and the user goes on to `abc`, `saved`
        // becomes `ab` and `abc` still counts as unsaved.
        const saved = written.ok && { saved: edited.text, version: written.version ?? '' }
        if (saved) noteSaved(unsaved, keyOf(selection), saved)
        const now = get()
        // If another file is open by now, its text must not get this result.
        if (now.selection === selection && now.edited) {
          // After a failure `saved` is false, and spreading false adds nothing, so the old text
          // and version stay.
          set({ edited: { ...now.edited, ...saved, isSaving: false, isRefused } })
        }
        // The file's size has changed.
        if (written.ok) await (selection.kind === 'file' ? loadList() : loadLevel(fileId, parentOf(selection.subPath)))
      },

      upload: (file) =>
        whileBusy(async () => {
          // Checked before the bytes are read into memory.
          if (file.size > MAX_UPLOAD_BYTES) throw new Error(`${file.name} is larger than 25 MB. Link it instead.`)
          const bytes = new Uint8Array(await file.arrayBuffer())
          const start = bytes.subarray(0, PROBE_BYTES)
          // Plain Latin text in UTF-16 is full of zero bytes, which the test below would take for
          // a binary file.
          const isUtf16 = encodingOf(start)?.startsWith('utf-16') // as Excel's "Unicode text"
          // Many PDF files begin like a text, and would be damaged.
          if (!isUtf16 && (looksBinary(start) || bytes.includes(0))) {
            throw new Error(`${file.name} is no text. Link it instead.`)
          }
          // With `ignoreBOM` set, the decoder leaves a byte order mark in the text. Without a
          // known encoding it reads UTF-8.
          const content = new TextDecoder(encodingOf(bytes), { ignoreBOM: true }).decode(bytes)
          return bridge.channelFilesAttach(channelId, file.name, content)
        }),
      linkFile: () =>
        whileBusy(async () => {
          const [picked] = (await bridge.attachFiles()) ?? []
          if (!picked) return null
          // A path that only repeats the name does not tell where the file is.
          if (!picked.path || picked.path === picked.name) throw new Error('Picked file has no absolute path')
          return bridge.channelFilesLinkFile(channelId, picked.path)
        }),
      linkFolder: () =>
        whileBusy(async () => {
          const path = await bridge.selectDirectory()
          return path ? bridge.channelFilesLinkFolder(channelId, path) : null
        }),
      async unlink({ id }) {
        const unlinked = await orError<object>(bridge.channelFilesUnlink(channelId, id))
        if (!unlinked.ok) return set({ error: unlinked.error })
        const { selection, expandedFolders, folderContents } = get()
        if (selection?.fileId === id) select(null)
        // For `f` this drops `f::` as well as `f::src` and deeper levels.
        const isOther = (key: string) => splitKey(key)[0] !== id
        set({
          expandedFolders: new Set([...expandedFolders].filter(isOther)),
          folderContents: Object.fromEntries(Object.entries(folderContents).filter(([key]) => isOther(key))),
        })
        await loadList()
      },
    }
  })
  // Runs after each change of the state, so `unsaved` is up to date whenever the user leaves the
  // file or the panel.
  useFiles.subscribe(({ selection, edited }) => {
    if (selection && edited) keepUnsaved(unsaved, keyOf(selection), edited)
  })
  return useFiles
}

/** Linked folders first. */
const sortFiles = (files: ChannelFile[]) =>
  sortEntries(files.map((file) => ({ ...file, isDirectory: file.mode === 'linked-folder' })))

/**
 * Cuts at the first `::`, so a sub-path may contain one but a folder's id must not. `f::` gives an
 * empty sub-path.
 */
function splitKey(key: string): [string, string] {
  const end = key.indexOf('::')
  return [key.slice(0, end), key.slice(end + 2)]
}

function isText(selection: FileSelection, files: ChannelFile[]): boolean {
  const shown = describeSelection(selection, files)
  return shown !== null && !shown.isFolder && !isImageExt(shown.ext) && !isBinaryExt(shown.ext)
}

/**
 * `title` is the whole path within a linked folder, `name` only its last part.
 */
type Described = { title: string; name: string; ext: string; size: number; isFolder: boolean }

/** Null when the file is gone. */
export function describeSelection(selection: FileSelection, files: ChannelFile[]): Described | null {
  if (selection.kind === 'folder-entry') {
    const { name, size, isDirectory } = selection.entry
    return { title: selection.subPath || name, name, ext: extOf(name), size, isFolder: isDirectory }
  }
  const file = files.find(({ id }) => id === selection.fileId)
  if (!file) return null
  const { name, ext, size, mode } = file
  return { title: name, name, ext: ext ?? '', size, isFolder: mode === 'linked-folder' }
}

/**
 * Turns a rejected call into a failed result, so callers need to check only `ok`.
 */
function orError<Value extends object>(call: Promise<Result<Value>>): Promise<Result<Value>> {
  return call.catch((error) => ({ ok: false, error: errorMessage(error) }))
}
