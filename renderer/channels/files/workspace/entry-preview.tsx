/*
 * Draws the preview pane for the entry selected in the tree: a head with the path and the actions,
 * and below it one viewer. The viewer is picked from the kind of entry, the state of the preview
 * and the extension of the path. Edits, saves and deletions are handed to the callbacks in the
 * props, and the text on show comes back through the preview, so no draft is kept here.
 */
import { useState } from 'react'
import { EmptyState, IconButton, icons } from '../../../kit/index.ts'
import { extOf, isBinaryExt, isImageExt } from '../file-kinds.ts'
import { binaryFacts, FileCard, FileEditor, FileHead, SaveButton } from '../file-preview.tsx'
import type { AgentWorkspaceState } from './agent-workspace.ts'
import { JsonLines } from './json-lines.tsx'

const JSONL_EXT = '.jsonl'

type EntryPreviewProps = Pick<AgentWorkspaceState, 'selection' | 'preview'> & {
  onEdit: (text: string) => void
  /**
   * The head's button saves without the argument; only the editor's "save anyway" passes true.
   */
  onSave: (overOthers?: boolean) => void
  onKeepEditing: () => void
  onDelete: () => void
}

/** What the user has chosen in the tree. */
export function EntryPreview(props: EntryPreviewProps) {
  const { selection, preview, onSave, onDelete } = props
  if (!selection) {
    return (
      <section className="file-preview" aria-label="Preview">
        <EmptyState icon={icons.file} title="Select a file to preview" />
      </section>
    )
  }
  const { path, entry } = selection
  const ext = extOf(path)
  // Must stay in step with the cases in Body that end in the editor, or a save button would stand
  // over something that cannot be edited.
  const isEditable = !entry.isDirectory && !isImageExt(ext) && !isBinaryExt(ext) && ext !== JSONL_EXT
  // Null in every state but text, which gives the head and the button null for their edits, for
  // instance while loading.
  const text = preview.state === 'text' ? preview : null
  return (
    <section className="file-preview" aria-label="Preview">
      <FileHead title={path} edited={text?.edited ?? null}>
        {isEditable && (
          <SaveButton
            edited={text?.edited ?? null}
            onSave={() => onSave()}
            forbiddenBecause={
              text && !text.isWhole ? 'This file is no plain UTF-8 text; saving would damage it' : undefined
            }
          />
        )}
        <IconButton place="row" tone="danger" icon={icons.remove} label="Delete" onClick={onDelete} />
      </FileHead>
      <Body {...props} selection={selection} />
    </section>
  )
}

/**
 * The order of the checks matters: a folder has no content to wait for, and loading must come
 * before the extension checks, or an image still on its way would be called unavailable.
 */
function Body({
  selection,
  preview,
  onEdit,
  onSave,
  onKeepEditing,
}: EntryPreviewProps & { selection: NonNullable<EntryPreviewProps['selection']> }) {
  const { path, entry } = selection
  const { name, size, isDirectory } = entry
  const ext = extOf(path)
  if (isDirectory) return <EmptyState icon={icons.folder} title="Pick a file inside the folder to preview." />
  // The key gives each address a fresh Picture, so that one failed image does not mark the next as
  // broken.
  if (preview.state === 'image') return <Picture key={preview.url} url={preview.url} name={name} />
  if (preview.state === 'loading') return <EmptyState icon={icons.file} title="Loading…" />
  if (isImageExt(ext)) return <NoPicture />
  if (isBinaryExt(ext)) {
    return <FileCard name={name} facts={binaryFacts(ext, size)} hint="Binary file — open externally to view" />
  }
  if (preview.state !== 'text') {
    return (
      <EmptyState
        icon={icons.file}
        title="File unavailable"
        hint="It is gone, cannot be read or is too large to show."
      />
    )
  }
  // Comes after the state check because it needs the loaded text.
  if (ext === JSONL_EXT) return <JsonLines text={preview.edited.text} />
  return (
    <FileEditor
      name={name}
      edited={preview.edited}
      onEdit={onEdit}
      onSaveAnyway={() => onSave(true)}
      onKeepEditing={onKeepEditing}
    />
  )
}

function Picture({ url, name }: { url: string; name: string }) {
  const [isBroken, setBroken] = useState(false)
  if (isBroken) return <NoPicture />
  return (
    <div className="file-picture">
      <img src={url} alt={name} onError={() => setBroken(true)} />
    </div>
  )
}

const NoPicture = () => <EmptyState icon={icons.image} title="Image unavailable" />
