import { type DragEvent, useRef, useState } from 'react'
import { useComposer } from '../../stores.ts'
import { AttachmentChips } from './attachment-chips.tsx'
import { ComposerButtons } from './composer-buttons.tsx'
import { ComposerField, FIELD_ID } from './composer-field.tsx'
import { ComposerNotes } from './composer-notes.tsx'
import { DestinationPill, ReplyBar } from './destination.tsx'
import { PlusMenu } from './plus-menu.tsx'
import { TypeaheadMenu } from './typeahead-menu.tsx'
import './input-bar.css'

/** Where the user writes. It fills the pill at the bottom of the overlay, which grows with it. */
export function InputBar() {
  const box = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const { isDragOver, ...dropArea } = useFileDrop()
  return (
    <div ref={box} className="input-bar" data-drag-over={isDragOver} {...dropArea}>
      <TypeaheadMenu box={box} field={field} />
      <ReplyBar />
      <AttachmentChips />
      {/* A press beside the text moves the window, and still leads to the text when it stays a click. */}
      <label className="input-bar-row" htmlFor={FIELD_ID}>
        <PlusMenu field={field} />
        <DestinationPill />
        <ComposerField field={field} />
        <ComposerButtons />
      </label>
      <ComposerNotes />
    </div>
  )
}

/** Files that are dropped on the field itself are only attached. */
function useFileDrop() {
  const [isDragOver, setDragOver] = useState(false)
  const { attachFiles, dropFiles } = useComposer.getState()
  return {
    isDragOver,
    onDragOver: ({ dataTransfer }: DragEvent) => setDragOver(dataTransfer.types.includes('Files')),
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false)
    },
    onDrop(event: DragEvent) {
      setDragOver(false)
      const files = [...event.dataTransfer.files]
      if (!files.length) return // text goes into the field
      event.preventDefault()
      if (event.target instanceof HTMLTextAreaElement) void attachFiles(files)
      else void dropFiles(files)
    },
  }
}
