/*
 * Draws an agent's folder as a tree beside a preview of the selected entry, and turns clicks,
 * drops and menu choices into calls on a workspace store. AgentFileExplorer makes the store and
 * hands its hook to the tree and the footer. What is on the disk, selected or typed lives in the
 * store; component state holds only what is half done, such as a name being entered, an open menu
 * or a deletion to be confirmed. The tree's menu and the preview both ask for deletion through the
 * same dialog.
 */
import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react'
import type { AgentFsEntry } from '../../../../window-bridge/agent-files.ts'
import { Button, ConfirmDialog, DropZone, icons, Menu, MenuRow, Note, TreeRow } from '../../../kit/index.ts'
import type { UnsavedTexts } from '../edited-text.ts'
import { basenameOf, formatBytes } from '../file-kinds.ts'
import { NameField } from '../name-field.tsx'
import { FILE_ROW_HEIGHT, NearRows, RowNote } from '../near-rows.tsx'
import { createAgentWorkspace, type Selection } from './agent-workspace.ts'
import { EntryPreview } from './entry-preview.tsx'
import { QuestionFileIcon } from './question-file-icon.tsx'
import { treeLines } from './tree-lines.ts'

/** The folder of one agent, in which the user reads and changes what it works with. */
export function AgentFileExplorer({ agentId, unsaved }: { agentId: string; unsaved: UnsavedTexts }) {
  // Made once per mount, so another agentId takes effect only when the component is mounted anew.
  // The unsaved texts come from outside and can outlive this store.
  const [useWorkspace] = useState(() => createAgentWorkspace(tarvio, agentId, unsaved))
  // follow returns the function that stops its timer, which React calls as the cleanup.
  useEffect(() => useWorkspace.getState().follow(), [useWorkspace])
  const { selection, preview, notice } = useWorkspace()
  // Actions are never replaced by a state change, so they can be read without subscribing.
  const { edit, save, keepEditing, remove, clearNotice, drop } = useWorkspace.getState()
  // Kept apart from the selection, because the menu can ask to delete a row that is not selected.
  const [deleting, setDeleting] = useState<Selection | null>(null)
  return (
    <div className="file-panes">
      <div className="file-column">
        <DropZone look="column" onDropped={({ files }) => void drop([...files])}>
          <Tree useWorkspace={useWorkspace} onDelete={setDeleting} />
        </DropZone>
        {notice && (
          <Note tone="warn" onDismiss={clearNotice}>
            {notice}
          </Note>
        )}
        <Footer useWorkspace={useWorkspace} />
      </div>
      <EntryPreview
        selection={selection}
        preview={preview}
        onEdit={edit}
        onSave={(overOthers) => void save(overOthers)}
        onKeepEditing={keepEditing}
        onDelete={() => setDeleting(selection)}
      />
      <ConfirmDialog
        open={deleting !== null}
        title={`Delete ${deleting && basenameOf(deleting.path)}?`}
        verb="Delete"
        onConfirm={() => {
          // The dialog is open only while deleting is set. It closes without waiting for the
          // answer.
          void remove(deleting!.path)
          setDeleting(null)
        }}
        onCancel={() => setDeleting(null)}
      >
        {deleting?.entry.isDirectory
          ? 'Everything in the folder goes with it. This cannot be undone.'
          : 'This cannot be undone.'}
      </ConfirmDialog>
    </div>
  )
}

type Workspace = ReturnType<typeof createAgentWorkspace>
/**
 * The place is an offset from the row's lower left corner, not a point on the page.
 */
type OpenMenu = Selection & { x: number; y: number }

function Tree({ useWorkspace, onDelete }: { useWorkspace: Workspace; onDelete: (entry: Selection) => void }) {
  const { listings, expanded, selection } = useWorkspace()
  const { choose, rename } = useWorkspace.getState()
  // The store replaces listings and expanded instead of changing them in place, so typing in the
  // preview does not rebuild the lines.
  const lines = useMemo(() => treeLines(listings, expanded), [listings, expanded])
  const [renaming, setRenaming] = useState<string | null>(null)
  const [menu, setMenu] = useState<OpenMenu | null>(null)
  const menuRow = useRef<HTMLButtonElement>(null)
  const openMenu = (event: MouseEvent<HTMLButtonElement>, of: Selection) => {
    event.preventDefault()
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    menuRow.current = event.currentTarget
    // With a row whose left is 10 and bottom 126, a click at 60, 110 gives x 50 and y -16. Used as
    // shift and gap below the row, these bring the menu to the pointer.
    setMenu({ ...of, x: event.clientX - left, y: event.clientY - bottom })
  }
  // An empty or unchanged name just closes the field. After a refused rename it stays open for
  // another try, while the store's notice gives the reason.
  const submitName = async (path: string, name: string) => {
    if (!name || name === basenameOf(path) || (await rename(path, name))) setRenaming(null)
  }
  return (
    <>
      <NearRows rows={lines} rowHeight={FILE_ROW_HEIGHT} label="Files">
        {(line, isTabStop) => {
          const { path, depth, entry } = line
          // Stands for an open folder with nothing in it. The slash keeps its key apart from that
          // of a row with the same path.
          if (!entry) return <RowNote key={`${path}/`} depth={depth} text="(empty)" />
          const { name, isDirectory, size } = entry
          // Also makes the row a tab stop, so that Tab reaches it in the middle of a block of
          // rows.
          const isSelected = selection?.path === path
          return (
            <TreeRow
              key={path}
              depth={depth}
              icon={entryIcon(entry)}
              name={name}
              isOpen={isDirectory ? expanded.has(path) : undefined}
              selected={isSelected}
              faint={name.startsWith('.')}
              isTabStop={isTabStop || isSelected}
              trailing={!isDirectory && formatBytes(size)}
              nameField={
                renaming === path && (
                  <NameField
                    placeholder="Name"
                    name={name}
                    onSubmit={(newName) => submitName(path, newName)}
                    onCancel={() => setRenaming(null)}
                  />
                )
              }
              onClick={() => void choose(path, entry)}
              onContextMenu={(event) => openMenu(event, { path, entry })}
            />
          )
        }}
      </NearRows>
      <Menu
        open={menu !== null}
        onClose={() => setMenu(null)}
        trigger={menuRow}
        label="File"
        width={160}
        place={{ side: 'below', align: 'start', gap: menu?.y ?? 0, shift: menu?.x ?? 0 }}
      >
        <MenuRow icon={icons.edit} label="Rename" onChoose={() => menu && setRenaming(menu.path)} />
        <MenuRow icon={icons.remove} label="Delete" danger onChoose={() => menu && onDelete(menu)} />
      </Menu>
    </>
  )
}

/**
 * The order decides: a folder with a leading dot is still a folder, '.notes.md' is a text, and
 * '.env' gets the question mark.
 */
function entryIcon({ name, isDirectory }: AgentFsEntry) {
  if (isDirectory) return icons.folder
  if (/\.(md|txt)$/i.test(name)) return icons.textFile
  return name.startsWith('.') ? QuestionFileIcon : icons.file
}

const PLACEHOLDERS = { file: 'File name', folder: 'Folder name' }

function Footer({ useWorkspace }: { useWorkspace: Workspace }) {
  const { create, upload } = useWorkspace.getState()
  const [making, setMaking] = useState<'file' | 'folder' | null>(null)
  if (making) {
    return (
      <footer className="file-footer">
        <NameField
          placeholder={PLACEHOLDERS[making]}
          onSubmit={async (name) => {
            // A name that is refused leaves the field open with what was typed; an empty one
            // brings the buttons back.
            if (!name || (await create(making, name))) setMaking(null)
          }}
          onCancel={() => setMaking(null)}
        />
      </footer>
    )
  }
  return (
    <footer className="file-footer">
      <Button kind="quiet" size="small" icon={icons.addFile} onClick={() => setMaking('file')}>
        File
      </Button>
      <Button kind="quiet" size="small" icon={icons.addFolder} onClick={() => setMaking('folder')}>
        Folder
      </Button>
      <Button kind="quiet" size="small" icon={icons.upload} onClick={() => void upload()}>
        Upload
      </Button>
    </footer>
  )
}
