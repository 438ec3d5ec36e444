/*
 * Shows the files of one channel: a list with linked folders unfolded in place, buttons below it
 * that add files, and a preview or editor beside it. The panel creates one store when it mounts
 * and passes it to its three parts. Their clicks call the store's actions, and the changed state
 * comes back to them through the same hook. Only the file whose removal waits for an answer is
 * kept outside the store. The list stays empty until `follow` has been called, which the panel
 * does in an effect.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import type { ChannelFile, FolderEntry } from '../../../../window-bridge/channel-files.ts'
import { Badge, Button, ConfirmDialog, EmptyState, IconButton, icons, Note, TreeRow } from '../../../kit/index.ts'
import { isUnsaved, type UnsavedTexts } from '../edited-text.ts'
import { formatBytes, isBinaryExt, isImageExt, joinPath } from '../file-kinds.ts'
import { binaryFacts, FileCard, FileEditor, FileHead, SaveButton } from '../file-preview.tsx'
import { FILE_ROW_HEIGHT, NearRows, RowNote } from '../near-rows.tsx'
import { createChannelFiles, describeSelection, levelKey } from './channel-files.ts'

/**
 * The store hook itself, passed down as a prop so that all parts read one state.
 */
type ChannelFiles = ReturnType<typeof createChannelFiles>

/** What each kind of file says of itself, and what the user loses with it. */
const MODES = {
  uploaded: { badge: null, verb: 'Delete', loss: 'The copy that the channel keeps is gone then.' },
  'linked-file': { badge: 'linked', verb: 'Unlink', loss: 'The file itself stays where it is.' },
  'linked-folder': { badge: 'linked folder', verb: 'Unlink', loss: 'The folder itself stays where it is.' },
} as const

/** Files that the user and the agents of a channel work on together. */
export function ChannelFilesPanel({ channelId, unsaved }: { channelId: string; unsaved: UnsavedTexts }) {
  // Only the values of the first render count: another `channelId` on the same instance would be
  // ignored. The caller therefore has to key the panel by channel.
  const [useFiles] = useState(() => createChannelFiles(tarvio, channelId, unsaved))
  // `follow` returns its own clean-up, which the effect hands to React to run on unmount.
  useEffect(() => useFiles.getState().follow(), [useFiles])
  const { files, error } = useFiles()
  // Actions are set once when the store is made, so they can be read without subscribing.
  const { unlink } = useFiles.getState()
  // The file that the dialog asks about; null keeps the dialog away.
  const [removing, setRemoving] = useState<ChannelFile | null>(null)
  return (
    <div className="file-panes">
      <div className="file-column">
        {files.length > 0 ? (
          <FileList useFiles={useFiles} onRemove={setRemoving} />
        ) : (
          <p className="file-list-empty">No files yet. Upload, link a file, or link a folder.</p>
        )}
        <Footer useFiles={useFiles} />
      </div>
      <div className="file-preview">
        {error && <Note tone="warn">{error}</Note>}
        <Preview useFiles={useFiles} />
      </div>
      {removing && (
        <ConfirmDialog
          open
          title={`${MODES[removing.mode].verb} "${removing.name}" from this channel?`}
          verb={MODES[removing.mode].verb}
          onConfirm={() => {
            // Not waited for: the dialog closes at once, and a failure appears later as the
            // store's `error`.
            void unlink(removing)
            setRemoving(null)
          }}
          onCancel={() => setRemoving(null)}
        >
          {MODES[removing.mode].loss}
        </ConfirmDialog>
      )}
    </div>
  )
}

/**
 * One row of the tree once it is laid out flat. A note takes the place of the entries in an open
 * level that is empty or still being read. Entries directly in a linked folder have depth 1.
 */
type Line =
  | { kind: 'file'; file: ChannelFile }
  | { kind: 'entry'; folderId: string; subPath: string; depth: number; entry: FolderEntry }
  | { kind: 'note'; key: string; depth: number; text: string }

function FileList({ useFiles, onRemove }: { useFiles: ChannelFiles; onRemove: (file: ChannelFile) => void }) {
  const { files, expandedFolders, folderContents, selection } = useFiles()
  const { selectFile, selectFolderEntry } = useFiles.getState()
  // Goes depth first, so that what a folder holds follows it directly. If linked folder `f` is
  // open, and `src` in it too, the rows are `f`, `src` at depth 1, then `a.ts` of `src` at depth
  // 2. The selection is no dependency, so choosing a file does not lay the tree out again.
  const lines = useMemo(() => {
    const linesIn = (folderId: string, parent: string, depth: number): Line[] => {
      const key = levelKey(folderId, parent)
      // Ends the recursion. A level inside a closed folder stays in `expandedFolders`, so it is
      // open again when the outer one is.
      if (!expandedFolders.has(key)) return []
      const { [key]: entries } = folderContents
      // Undefined means not read yet, while an empty array means read and found empty.
      if (!entries?.length) return [{ kind: 'note', key, depth, text: entries ? '(empty)' : 'Loading…' }]
      return entries.flatMap((entry): Line[] => {
        const subPath = joinPath(parent, entry.name)
        const inner = entry.isDirectory ? linesIn(folderId, subPath, depth + 1) : []
        return [{ kind: 'entry', folderId, subPath, depth, entry }, ...inner]
      })
    }
    // Uploaded and linked files pass through here too, but their keys never get into
    // `expandedFolders`, so they add no rows of their own.
    return files.flatMap((file): Line[] => [{ kind: 'file', file }, ...linesIn(file.id, '', 1)])
  }, [files, expandedFolders, folderContents])
  return (
    <NearRows rows={lines} rowHeight={FILE_ROW_HEIGHT} label="Files">
      {(line, isTabStop) => {
        // The note of a level has the same key as the folder's own row, for example `f::src`. The
        // slash keeps the two React keys apart.
        if (line.kind === 'note') return <RowNote key={`${line.key}/`} depth={line.depth} text={line.text} />
        if (line.kind === 'file') {
          const { file } = line
          const { id, name, mode, linkPath } = file
          const { badge, verb } = MODES[mode]
          // The kind has to be compared as well, because an entry in a linked folder carries that
          // folder's `fileId`.
          const isSelected = selection?.kind === 'file' && selection.fileId === id
          return (
            <TreeRow
              key={id}
              depth={0}
              icon={mode === 'linked-folder' ? icons.folder : fileIcon(name)}
              name={name}
              title={linkPath ?? name}
              isOpen={mode === 'linked-folder' ? expandedFolders.has(levelKey(id, '')) : undefined}
              selected={isSelected}
              isTabStop={isTabStop || isSelected}
              trailing={badge && <Badge>{badge}</Badge>}
              actions={
                <IconButton place="row" tone="danger" icon={icons.remove} label={verb} onClick={() => onRemove(file)} />
              }
              onClick={() => void selectFile(file)}
            />
          )
        }
        const { folderId, subPath, depth, entry } = line
        const { name, size, isDirectory } = entry
        const isSelected =
          selection?.kind === 'folder-entry' && selection.fileId === folderId && selection.subPath === subPath
        return (
          <TreeRow
            key={levelKey(folderId, subPath)}
            depth={depth}
            icon={isDirectory ? icons.folder : fileIcon(name)}
            name={name}
            title={name}
            isOpen={isDirectory ? expandedFolders.has(levelKey(folderId, subPath)) : undefined}
            selected={isSelected}
            isTabStop={isTabStop || isSelected}
            trailing={!isDirectory && formatBytes(size)}
            onClick={() => void selectFolderEntry(folderId, subPath, entry)}
          />
        )
      }}
    </NearRows>
  )
}

/**
 * Only the icon depends on this; whether a file opens as text is decided by `isImageExt` and
 * `isBinaryExt`.
 */
const fileIcon = (name: string) => (/\.(md|txt)$/i.test(name) ? icons.textFile : icons.file)

/**
 * Subscribes to `busy` alone, so typing in the editor does not draw the buttons again.
 */
function Footer({ useFiles }: { useFiles: ChannelFiles }) {
  const busy = useFiles((state) => state.busy)
  const { upload, linkFile, linkFolder } = useFiles.getState()
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <footer className="file-footer">
      <input
        ref={chooser}
        type="file"
        hidden
        onChange={({ currentTarget }) => {
          // Has to come before the reset, which empties the input's list of files.
          const [file] = currentTarget.files ?? []
          currentTarget.value = '' // so that the same file can be chosen again
          if (file) void upload(file)
        }}
      />
      <Button kind="quiet" size="small" icon={icons.upload} disabled={busy} onClick={() => chooser.current!.click()}>
        Upload
      </Button>
      <Button kind="quiet" size="small" icon={icons.link} disabled={busy} onClick={() => void linkFile()}>
        Link file
      </Button>
      <Button kind="quiet" size="small" icon={icons.addFolder} disabled={busy} onClick={() => void linkFolder()}>
        Link folder
      </Button>
    </footer>
  )
}

/**
 * Picks one view from the selection and the extension: a hint for folders, a card for images and
 * binary files, otherwise the editor once the text has arrived.
 */
function Preview({ useFiles }: { useFiles: ChannelFiles }) {
  const { files, selection, edited, contentTruncated } = useFiles()
  const { edit, revert, save, keepEditing } = useFiles.getState()
  if (!selection) return <EmptyState icon={icons.file} title="Select a file to preview" />
  const shown = describeSelection(selection, files)
  // A file can vanish from the list while it is still selected. Entries of linked folders do not
  // end up here, as they are described from the selection itself.
  if (!shown) return null
  const { title, name, ext, size, isFolder } = shown
  // Has to agree with `isText` in the store, which reads no text for these kinds. `edited` stays
  // null for them, so they get a card and no buttons.
  const isOther = isImageExt(ext) || isBinaryExt(ext)
  return (
    <>
      <FileHead title={title} edited={edited}>
        {!isFolder && !isOther && (
          <>
            <Button
              size="small"
              disabled={!edited || !isUnsaved(edited) || edited.isSaving}
              onClick={() => void revert()}
            >
              Revert
            </Button>
            <SaveButton
              edited={edited}
              onSave={() => void save()}
              forbiddenBecause={
                contentTruncated ? 'Only the beginning is shown; saving would lose the rest' : undefined
              }
            />
          </>
        )}
      </FileHead>
      {isFolder && <EmptyState icon={icons.folder} title="Pick a file inside the folder to preview." />}
      {!isFolder && isImageExt(ext) && (
        <FileCard
          name={title}
          facts={`Image · ${ext.slice(1).toUpperCase()} · ${formatBytes(size)}`}
          hint="Image preview not available in this view"
        />
      )}
      {!isFolder && isBinaryExt(ext) && (
        <FileCard name={title} facts={binaryFacts(ext, size)} hint="This file is binary — open externally to view" />
      )}
      {!isFolder && !isOther && !edited && <EmptyState icon={icons.file} title="Loading…" />}
      {contentTruncated && <Note tone="caution">File truncated for preview, so it can't be saved here.</Note>}
      {edited && (
        <FileEditor
          name={name}
          edited={edited}
          onEdit={edit}
          onSaveAnyway={() => void save(true)}
          onKeepEditing={keepEditing}
        />
      )}
    </>
  )
}
