/*
 * Shows the node chosen on the map in a side panel. The kind of the node decides the way: a real
 * one goes to Page, which shows its text or an editor, and any other goes to MissingPage, which
 * offers to create it in one of five scopes. Draft, saving, refusal and creation all live in the
 * page's store, so the components here only read those flags and call the store's actions.
 */
import { useMemo } from 'react'
import type { MemoryEntry, MemoryScope } from '../../window-bridge/memory.ts'
import { Button, Chip, ConfirmDialog, Markdown, repairModelText, SidePanel } from '../kit/index.ts'
import { formatTimestamp } from './ages.ts'
import { SCOPE_COLOR } from './graph/scopes.ts'
import { splitLongText } from './long-text.ts'
import type { SelectedNode } from './memory-page.ts'
import { useMemoryPage, useMemoryStore } from './memory-page-context.ts'
import { ScopeDot } from './scope-dot.tsx'
import './node-panel.css'

/**
 * The label is what people read and the scope is what gets passed on to be saved; they differ, as
 * with 'department', which is shown as "Division". The buttons stand in this order.
 */
const NEW_PAGE_SCOPES: { scope: MemoryScope; label: string }[] = [
  { scope: 'user', label: 'You' },
  { scope: 'global', label: 'Shared' },
  { scope: 'agent', label: 'Agent' },
  { scope: 'department', label: 'Division' },
  { scope: 'section', label: 'Section' },
]
const MAX_SHOWN_TAGS = 40

/** The page that was chosen on the map, or the offer to make one. */
export function NodePanel({ selected }: { selected: SelectedNode }) {
  const { closeNode } = useMemoryStore().getState()
  // TypeScript narrows `selected` through this constant, which is what allows `detail` in one
  // branch and the ghost's fields in the other.
  const isPage = selected.kind === 'real'
  // An empty display title also falls back to the key, which ?? would not do.
  const title = isPage ? selected.displayTitle || selected.detail.key : selected.title
  return (
    <SidePanel
      picture={<ScopeDot scope={isPage ? selected.detail.scope : 'ghost'} />}
      title={title}
      onClose={closeNode}
      closeLabel="Close panel"
    >
      <div className="memory-node">{isPage ? <Page title={title} {...selected} /> : <MissingPage {...selected} />}</div>
    </SidePanel>
  )
}

function MissingPage({ title, referenceCount }: Extract<SelectedNode, { kind: 'ghost' }>) {
  // One flag disables all the scope buttons together, so a second click cannot ask for the same
  // page in another scope while the first is being created.
  const isBusy = useMemoryPage((state) => state.frontierBusy)
  const { handleCreateFrontier } = useMemoryStore().getState()
  return (
    <>
      <p>
        This page doesn't exist yet — referenced by {referenceCount} {referenceCount === 1 ? 'other' : 'others'}.
      </p>
      <p>Pick a color for the new page:</p>
      <div className="memory-node-scopes">
        {NEW_PAGE_SCOPES.map(({ scope, label }) => (
          <Button
            key={scope}
            disabled={isBusy}
            title={`Save in ${label.toLowerCase()} scope (${SCOPE_COLOR[scope]})`}
            onClick={() => void handleCreateFrontier(title, scope)}
          >
            <ScopeDot scope={scope} />
            {label}
          </Button>
        ))}
      </div>
      {isBusy && <p role="status">Creating…</p>}
    </>
  )
}

function Page({ title, detail }: { title: string; detail: MemoryEntry }) {
  // Null means reading, and any string means editing. The empty string is a draft too, so the
  // checks below compare with null; a check for truth would close the editor once all text is
  // deleted.
  const draft = useMemoryPage((state) => state.editDraft)
  const isSaving = useMemoryPage((state) => state.editSaving)
  // A refused save opens the dialog below. Confirming calls handleSaveEdit again with true, while
  // cancelling only takes the flag back and leaves the draft as it was.
  const isRefused = useMemoryPage((state) => state.editRefused)
  const { getState, setState } = useMemoryStore()
  const { startEditing, cancelEditing, handleSaveEdit } = getState()
  const { scope, scopeId, updatedAt } = detail
  // Only the beginning is shown for reading; `rest` serves here just to decide whether the note at
  // the bottom appears. The split is done again when another detail object arrives, not at each
  // typed letter.
  const { beginning, rest } = useMemo(() => splitLongText(detail.value), [detail])
  return (
    <>
      <div className="memory-node-head">
        <div>
          {scope}
          {scopeId && ` · ${scopeId}`}
          {updatedAt > 0 && <span>updated {formatTimestamp(updatedAt)}</span>}
        </div>
        {draft === null ? (
          <Button size="small" onClick={startEditing}>
            Edit
          </Button>
        ) : (
          <>
            <Button size="small" disabled={isSaving} onClick={cancelEditing}>
              Cancel
            </Button>
            <Button size="small" kind="primary" busy={isSaving && 'Saving…'} onClick={() => void handleSaveEdit()}>
              Save
            </Button>
          </>
        )}
      </div>
      <Tags tags={detail.tags ?? []} />
      {draft === null ? (
        <PageText text={beginning} />
      ) : (
        <textarea
          className="kit-input memory-node-editor"
          value={draft}
          onChange={(event) => setState({ editDraft: event.target.value })}
          ref={startAtEnd}
          aria-label="Text of the page"
          placeholder="Write your memory here. Markdown is supported. Use [[Other Memo]] to link to other memories."
          spellCheck
          // biome-ignore lint/a11y/noAutofocus: "Edit" was pressed to write.
          autoFocus
        />
      )}
      <ConfirmDialog
        open={isRefused}
        title={`${title} has changed since you began to write`}
        verb="Save anyway"
        onConfirm={() => void handleSaveEdit(true)}
        onCancel={() => setState({ editRefused: false })}
      >
        An agent or another part of the app has written to this page. What it wrote is lost if you save your text over
        it. To see it first, copy your text, then leave the editor.
      </ConfirmDialog>
      {rest && <p>This is the beginning of a very long text. What follows stays as it is.</p>}
    </>
  )
}

/** What is typed at once must not come before the heading, which would no longer be one. */
function startAtEnd(editor: HTMLTextAreaElement | null) {
  // React passes null when the editor goes away, hence the question mark. The function stands
  // outside the component so that it stays the same from render to render: React would call a new
  // one after each typed letter and throw the cursor to the end.
  editor?.setSelectionRange(editor.value.length, editor.value.length)
}

function Tags({ tags }: { tags: string[] }) {
  if (!tags.length) return null
  // Negative for short lists: 12 tags give -28 and no note, while 100 tags give 40 chips and "and
  // 60 more".
  const left = tags.length - MAX_SHOWN_TAGS
  return (
    <div className="memory-node-tags">
      {tags.slice(0, MAX_SHOWN_TAGS).map((tag, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a tag may stand there twice.
        <Chip key={index} name={tag} />
      ))}
      {left > 0 && <span>and {left} more</span>}
    </div>
  )
}

/**
 * A component of its own, because it calls a hook and is drawn only while nobody edits. Called in
 * a branch of Page, the hook would break React's rule that hooks run in the same order at each
 * render.
 */
function PageText({ text }: { text: string }) {
  return <Markdown text={useMemo(() => repairModelText(text), [text])} />
}
