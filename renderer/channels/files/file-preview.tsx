/** The right side of both file tabs: what is open, under its name. */
import type { ReactNode } from 'react'
import { Button, ConfirmDialog, OneLine } from '../../kit/index.ts'
import { type EditedText, isUnsaved } from './edited-text.ts'
import { formatBytes } from './file-kinds.ts'

/**
 * `edited` is null while no text is open, as with folders and images; the mark for unsaved changes
 * is left out then.
 */
type FileHeadProps = { title: string; edited: EditedText | null; children: ReactNode }

/** With the file's buttons. */
export function FileHead({ title, edited, children }: FileHeadProps) {
  return (
    <header className="file-head">
      <h3 title={title}>
        <OneLine>{title}</OneLine>
      </h3>
      {edited && isUnsaved(edited) && (
        <span role="img" aria-label="unsaved changes">
          ●
        </span>
      )}
      <div className="file-head-actions">{children}</div>
    </header>
  )
}

type SaveButtonProps = { edited: EditedText | null; onSave: () => void; forbiddenBecause?: string | undefined }

/**
 * Stays disabled until the text differs from what was saved. `forbiddenBecause` both blocks the
 * button and becomes its title, so that the user can learn the reason.
 */
export function SaveButton({ edited, onSave, forbiddenBecause }: SaveButtonProps) {
  return (
    <Button
      kind="primary"
      size="small"
      disabled={!edited || !isUnsaved(edited) || forbiddenBecause !== undefined}
      title={forbiddenBecause}
      busy={edited?.isSaving && 'Saving…'}
      onClick={onSave}
    >
      Save
    </Button>
  )
}

/**
 * The editor keeps no text of its own. Each keystroke goes out through `onEdit` and has to come
 * back in `edited`, or the field would not change.
 */
type FileEditorProps = {
  name: string
  edited: EditedText
  onEdit: (text: string) => void
  /** Also over what others have written. */
  onSaveAnyway: () => void
  /**
   * Has to clear `isRefused`, which alone keeps the dialog open.
   */
  onKeepEditing: () => void
}

/**
 * The question appears over the text, which stays in place whatever the answer. Saving anyway
 * resets `isRefused` as soon as the new save starts.
 */
export function FileEditor({ name, edited, onEdit, onSaveAnyway, onKeepEditing }: FileEditorProps) {
  return (
    <>
      <textarea
        className="kit-input file-editor"
        aria-label={name}
        spellCheck={false}
        value={edited.text}
        onChange={(event) => onEdit(event.target.value)}
      />
      <ConfirmDialog
        open={edited.isRefused}
        title={`${name} has changed since you opened it`}
        verb="Save anyway"
        onConfirm={onSaveAnyway}
        onCancel={onKeepEditing}
      >
        An agent or another program has written to this file. What it wrote is lost if you save your text over it. To
        see it first, copy your text, then cancel and click the file again.
      </ConfirmDialog>
    </>
  )
}

/** For what is not shown here. */
export function FileCard({ name, facts, hint }: { name: string; facts: string; hint: string }) {
  // Shows only what the caller passes in; the file itself is not read for it.
  return (
    <div className="file-card">
      <strong>{name}</strong>
      <p>{facts}</p>
      <p>{hint}</p>
    </div>
  )
}

/** "PDF file · 2.4 MB" */
export const binaryFacts = (ext: string, size: number) => `${ext.slice(1).toUpperCase()} file · ${formatBytes(size)}`
