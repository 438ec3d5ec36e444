/**
 * The folder of one agent as the user looks at it: its tree, and the file that is open. Nobody tells when something changes in
 * the folder, so it is listed again and again. Paths are relative to it; the folder itself is the empty one.
 */
import { create } from 'zustand'
import type { AgentFsEntry } from '../../../../window-bridge/agent-files.ts'
import type { AgentFilesBridge } from '../../../../window-bridge/agent-files-bridge.ts'
import { errorMessage, settle } from '../../../../window-bridge/result.ts'
import {
  type EditedText,
  editText,
  keepUnsaved,
  noteSaved,
  rereadText,
  textForFile,
  type UnsavedTexts,
} from '../edited-text.ts'
import {
  basenameOf,
  extOf,
  isAtOrIn,
  isBinaryExt,
  isImageExt,
  joinPath,
  mimeFor,
  parentOf,
  sortEntries,
} from '../file-kinds.ts'
import { HIDDEN_ROOT_FILES, isHiddenFile } from './hidden-files.ts'
import { createProblem, nameProblem } from './name-rules.ts'

const POLL_MS = 5_000
const ROOT_PATH = ''

/**
 * The entry is as it was when chosen. Later listings do not renew it, so its size and time can lag
 * behind.
 */
export type Selection = { path: string; entry: AgentFsEntry }
type Preview =
  | { state: 'none' | 'loading' | 'unavailable' }
  | { state: 'image'; url: string }
  /** Without `isWhole`, something of the file would be lost if the text were written back. */
  | { state: 'text'; edited: EditedText; isWhole: boolean; modifiedAt: number }

export type AgentWorkspaceState = {
  /** By folder. Missing until it is listed. */
  listings: Record<string, AgentFsEntry[]>
  /**
   * Closing a folder takes out that folder alone. Those open inside it stay in the set and go on
   * being listed.
   */
  expanded: ReadonlySet<string>
  selection: Selection | null
  /**
   * The state 'none' covers no selection, a folder, and a file whose extension tells that it is
   * not text.
   */
  preview: Preview
  /** What the user asked for was refused. */
  notice: string
}

type AgentWorkspaceActions = {
  /** Lists the folders that are open, now and from time to time. Returns the function that ends it. */
  follow(): () => void
  /** Opens a file; opens or closes a folder. */
  choose(path: string, entry: AgentFsEntry): Promise<void>
  edit(text: string): void
  /** Over what others have written since, only when the user says so. */
  save(overOthers?: boolean): Promise<void>
  keepEditing(): void
  /** Answers whether it is there now. */
  create(kind: 'file' | 'folder', name: string): Promise<boolean>
  /** Answers whether it has the name now. */
  rename(path: string, name: string): Promise<boolean>
  remove(path: string): Promise<void>
  upload(): Promise<void>
  drop(files: Iterable<File>): Promise<void>
  clearNotice(): void
}

/**
 * Makes one store for one agent. Its methods wait for the bridge while the user goes on working,
 * so they read the state again after a wait and compare the number of opened files before touching
 * the preview. The unsaved map belongs to the caller; the store reads and changes it in place.
 */
export function createAgentWorkspace(bridge: AgentFilesBridge, agentId: string, unsaved: UnsavedTexts) {
  const useWorkspace = create<AgentWorkspaceState & AgentWorkspaceActions>((set, get) => {
    /** Goes up with each file that is opened, so that a late answer is known for one. */
    let opened = 0

    // A listing that fails leaves the last known one standing, without a word to the user.
    async function listFolder(path: string) {
      const answer = await settle(bridge.agentFsListDir(agentId, path))
      if (!answer.ok) return
      const shown = path === ROOT_PATH ? answer.value.filter(({ name }) => !HIDDEN_ROOT_FILES.has(name)) : answer.value
      const listing = sortEntries(shown)
      const { listings } = get()
      // The listing is set only if it differs, to spare a redraw. The open file is looked at in
      // either case, since a change that keeps the size does not count as a different listing.
      if (!isSameListing(listings[path], listing)) set({ listings: { ...listings, [path]: listing } })
      await followOpenFile(path, listing)
    }

    /** The agent works on it, too. A text from before would be saved over what it has added. */
    async function followOpenFile(folder: string, listing: AgentFsEntry[]) {
      const { selection, preview } = get()
      if (preview.state !== 'text' || !selection || parentOf(selection.path) !== folder) return
      const entry = listing.find(({ name }) => name === basenameOf(selection.path))
      // Any other time counts as a change, not just a later one.
      if (!entry || entry.modifiedAt === preview.modifiedAt) return
      const turn = opened
      const read = await readText(selection.path)
      const current = get().preview
      // While this was read the user may have opened something else, or the file may have become
      // unreadable. What is on screen then stays.
      if (turn !== opened || read.state !== 'text' || current.state !== 'text') return
      if (current.edited.saved !== preview.edited.saved) return // the user has saved it meanwhile
      set({ preview: { ...read, edited: rereadText(current.edited, read.edited) } })
    }

    // Listing comes first, so that the folders open with their rows in place. The set is read
    // after the wait and keeps what was opened or closed meanwhile.
    async function expand(...paths: string[]) {
      await Promise.all(paths.map(listFolder))
      set({ expanded: new Set([...get().expanded, ...paths]) })
    }

    /** Where something new goes. */
    function targetFolder(): string {
      const { selection } = get()
      if (!selection) return ROOT_PATH
      return selection.entry.isDirectory ? selection.path : parentOf(selection.path)
    }

    async function openFile(path: string, entry: AgentFsEntry) {
      // Raised even for a file that is not read at all, so that the answer for the one before it
      // cannot appear in its place.
      const turn = ++opened
      const ext = extOf(path)
      if (get().selection?.path === path) unsaved.delete(path) // so the user has the file's own text back
      // Path and preview change in one step. The subscriber below would otherwise see the new path
      // with the old text, and keep that text for the wrong file.
      set({ selection: { path, entry }, preview: { state: isBinaryExt(ext) ? 'none' : 'loading' } })
      if (isBinaryExt(ext)) return
      const preview = await (isImageExt(ext) ? readImage(path) : readText(path))
      if (turn !== opened) return
      // The waiting text is looked up after the read, so a save that landed meanwhile is taken
      // into account.
      const edited = preview.state === 'text' && rereadText(unsaved.get(path) ?? null, preview.edited)
      set({ preview: edited ? { ...preview, edited } : preview })
    }

    async function readImage(path: string): Promise<Preview> {
      const read = await settle(bridge.agentFsReadFileBase64(agentId, path))
      if (!read.ok || !read.value) return { state: 'unavailable' }
      return { state: 'image', url: `data:${mimeFor(extOf(path))};base64,${read.value.base64}` }
    }

    async function readText(path: string): Promise<Preview> {
      const read = await settle(bridge.agentFsReadFile(agentId, path))
      if (!read.ok || !read.value) return { state: 'unavailable' }
      const { content, size, modifiedAt, version } = read.value
      // Encodes the text again and compares lengths. A file that was cut comes out shorter; a
      // stray byte decoded to U+FFFD comes out as three. In both cases writing the text back would
      // damage the file.
      const isWhole = new TextEncoder().encode(content).length === size
      return { state: 'text', edited: editText(content, version), isWhole, modifiedAt }
    }

    // The change is applied to the text as it is now, not to one from before a wait, so keystrokes
    // made meanwhile survive. Without an open text it does nothing.
    function changeEdited(change: (edited: EditedText) => EditedText) {
      const { preview } = get()
      if (preview.state === 'text') set({ preview: { ...preview, edited: change(preview.edited) } })
    }

    return {
      listings: {},
      expanded: new Set([ROOT_PATH]),
      selection: null,
      preview: { state: 'none' },
      notice: '',

      follow() {
        // A folder whose answer takes longer than a round is skipped until it is there, so slow
        // listings do not pile up.
        const listed = new Set<string>() // now, by the rounds
        const listOpenFolders = () => {
          for (const path of get().expanded) {
            if (listed.has(path)) continue
            listed.add(path)
            void listFolder(path).then(() => listed.delete(path))
          }
        }
        listOpenFolders()
        const timer = setInterval(listOpenFolders, POLL_MS)
        // Ends the rounds only; a listing under way still arrives.
        return () => clearInterval(timer)
      },

      async choose(path, entry) {
        if (!entry.isDirectory) return openFile(path, entry)
        // A file that is still being read must not fill the preview of the folder now selected.
        opened++
        const { expanded, listings } = get()
        const others = new Set([...expanded].filter((folder) => folder !== path))
        const opens = !expanded.has(path)
        set({
          selection: { path, entry },
          preview: { state: 'none' },
          expanded: opens ? new Set([...expanded, path]) : others,
        })
        // A folder that was open before shows its old listing at once, and the next round renews
        // it.
        if (opens && !listings[path]) await listFolder(path)
      },
      edit: (text) => changeEdited((edited) => ({ ...edited, text })),
      keepEditing: () => changeEdited((edited) => ({ ...edited, isRefused: false })),
      async save(overOthers) {
        const { selection, preview } = get()
        // A second save during the first would carry a version that the first is about to make
        // old.
        if (!selection || preview.state !== 'text' || !preview.isWhole || preview.edited.isSaving) return
        const turn = opened
        const { path } = selection
        // Taken before the wait: these are the text and version that go out, whatever the user
        // types or opens until the answer comes.
        const { text, version } = preview.edited
        changeEdited((edited) => ({ ...edited, isSaving: true, isRefused: false }))
        const content = textForFile(preview.edited)
        // Leaving out the version is what writes over the changes of others.
        const answer = await settle(bridge.agentFsWriteFile(agentId, path, content, overOthers ? undefined : version))
        // A failed call counts as not written and not refused, so it is logged and the user is not
        // asked to overwrite.
        const written = answer.ok ? answer.value : { success: false as const, hasChanged: false }
        const isRefused = !written.success && written.hasChanged
        const saved = written.success && { saved: text, version: written.version }
        // Done whichever file is open now, as the text may be waiting in the map after the user
        // has moved on.
        if (saved) noteSaved(unsaved, path, saved)
        // Only saved and version move on, not the text. If 'first' was sent and 'second' typed
        // since, the text stays 'second' with 'first' as saved.
        if (turn === opened) changeEdited((edited) => ({ ...edited, ...saved, isSaving: false, isRefused }))
        // Brings the new size into the tree, and the new time to the open text.
        if (written.success) await listFolder(parentOf(path))
        else if (!isRefused) console.error('[AgentFileExplorer] save failed', path)
      },

      async create(kind, name) {
        set({ notice: '' })
        const target = targetFolder()
        const path = joinPath(target, name)
        // Asks the disk and not the listings in the store, which may be a round old and leave out
        // the hidden files of the root, whose names are taken as well.
        const listed = await settle(bridge.agentFsListDir(agentId, target))
        const problem = listed.ok ? createProblem(name, listed.value) : listed.error
        if (problem) {
          console.error('[AgentFileExplorer] create invalid:', problem)
          return false
        }
        const isFolder = kind === 'folder'
        // With the version of no file: one that has appeared there meanwhile stays.
        const made = await settle<{ success: boolean }>(
          isFolder ? bridge.agentFsCreateDir(agentId, path) : bridge.agentFsWriteFile(agentId, path, '', ''),
        )
        if (!made.ok || !made.value.success) {
          console.error('[AgentFileExplorer] create failed', kind, path)
          return false
        }
        await expand(target, ...(isFolder ? [path] : []))
        // The entry is made up, as the file was just written empty. Nobody waits for the reading:
        // the answer is about the file being there.
        if (!isFolder) void openFile(path, { name, isDirectory: false, size: 0, modifiedAt: Date.now() })
        return true
      },
      async rename(path, name) {
        set({ notice: '' })
        const parent = parentOf(path)
        // Fetched anew, so that a clash with a hidden or a just added file is found.
        const listed = await settle(bridge.agentFsListDir(agentId, parent))
        const problem = listed.ok ? nameProblem(name, listed.value) : listed.error
        if (problem) {
          set({ notice: `Cannot rename: ${problem}` })
          return false
        }
        const newPath = joinPath(parent, name)
        const renamed = await settle(bridge.agentFsRename(agentId, path, newPath))
        if (!renamed.ok || !renamed.value.success) {
          set({ notice: `Rename failed: ${path} → ${newPath}` })
          return false
        }
        // Goes over a copy, because entries put in under new paths would otherwise be visited,
        // too.
        for (const [file, edited] of [...unsaved]) {
          if (!isAtOrIn(file, path)) continue
          unsaved.delete(file)
          unsaved.set(newPath + file.slice(path.length), edited)
        }
        // Reads the state after the rename, so folders listed or opened during the wait are
        // renamed with the others.
        set(moved(get(), path, newPath))
        const { selection, preview } = get()
        // Its old name told that it is no text, and it was never read.
        if (selection?.path === newPath && !selection.entry.isDirectory && preview.state === 'none') {
          // If the new name tells the same as the old one, this ends at 'none' again.
          void openFile(newPath, selection.entry)
        }
        // The step above renames folders as keys, but the parent's rows still hold the old name
        // until it is listed.
        await listFolder(parent)
        return true
      },
      async remove(path) {
        const deleted = await settle(bridge.agentFsDelete(agentId, path))
        if (!deleted.ok || !deleted.value.success) return console.error('[AgentFileExplorer] delete failed', path)
        // Nothing is dropped before the bridge has confirmed; after a failure the tree and the
        // texts are as they were.
        const { listings, expanded, selection } = get()
        const stays = (other: string) => !isAtOrIn(other, path)
        set({
          listings: Object.fromEntries(Object.entries(listings).filter(([folder]) => stays(folder))),
          expanded: new Set([...expanded].filter(stays)),
        })
        if (selection && !stays(selection.path)) {
          // A read of the deleted file that is still under way comes to nothing.
          opened++
          set({ selection: null, preview: { state: 'none' } })
        }
        // Comes after the selection is cleared. While the deleted file was selected, a change of
        // the state could have put its text back into the map through the subscriber.
        for (const file of [...unsaved.keys()]) if (!stays(file)) unsaved.delete(file)
        await listFolder(parentOf(path))
      },

      async upload() {
        set({ notice: '' })
        // Settled before the picker opens, so a selection made while it is open does not redirect
        // the files.
        const target = targetFolder()
        const picked = await settle(bridge.agentFsPickAndCopy(agentId, target))
        // Success with nothing copied leaves the tree as it is.
        if (!picked.ok || !picked.value.success) set({ notice: 'Upload failed' })
        else if (picked.value.copied.length > 0) await expand(target)
      },
      async drop(files) {
        const target = targetFolder()
        for (const file of files) {
          // Such a name would lead to a folder other than the target once joined to its path.
          if (/[/\\]/.test(file.name)) continue
          try {
            // Thrown to end in the catch below, so this file is logged and the next one still gets
            // its turn.
            if (target === ROOT_PATH && isHiddenFile(file.name)) throw new Error('The agent keeps a file of this name')
            const bytes = new Uint8Array(await file.arrayBuffer()) // fails for a folder
            const { success } = await bridge.agentFsWriteFileBytes(agentId, joinPath(target, file.name), bytes)
            if (!success) throw new Error('It could not be written')
          } catch (error) {
            console.error('[AgentFileExplorer] drop failed', file.name, errorMessage(error))
          }
        }
        // Runs once for all files, also when some failed, and opens the folder so that the new
        // ones can be seen.
        await expand(target)
      },
      clearNotice: () => set({ notice: '' }),
    }
  })
  // Runs within each set, so a keystroke is in the map before the user can open another file. It
  // relies on selection and preview belonging together at that moment.
  useWorkspace.subscribe(({ selection, preview }) => {
    if (selection && preview.state === 'text') keepUnsaved(unsaved, selection.path, preview.edited)
  })
  return useWorkspace
}

/**
 * Compares by position, as both are sorted. A folder not listed yet differs even from an empty
 * listing, which is how an empty folder gets its entry. The time of change is left out, so that a
 * rewrite of equal size draws nothing.
 */
function isSameListing(known: AgentFsEntry[] | undefined, listing: AgentFsEntry[]): boolean {
  return (
    known?.length === listing.length &&
    known.every(({ name, isDirectory, size }, index) => {
      const entry = listing[index]!
      return entry.name === name && entry.isDirectory === isDirectory && entry.size === size
    })
  )
}

/** What is known of an entry and of all that lies in it, under its new name. */
function moved({ listings, expanded, selection }: AgentWorkspaceState, from: string, to: string) {
  // From 'a/b' to 'a/c', the path 'a/b/d' keeps its rest '/d' and becomes 'a/c/d'; for 'a/b'
  // itself the rest is empty. Entries inside a listing hold bare names and need no change.
  const follow = (path: string) => (isAtOrIn(path, from) ? to + path.slice(from.length) : path)
  return {
    listings: Object.fromEntries(Object.entries(listings).map(([folder, entries]) => [follow(folder), entries])),
    expanded: new Set([...expanded].map(follow)),
    selection: selection && {
      path: follow(selection.path),
      entry: { ...selection.entry, name: basenameOf(follow(selection.path)) },
    },
  }
}
