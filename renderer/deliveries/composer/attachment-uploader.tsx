/*
 * Passes files from a picker, a drop or a paste on to the draft's store and shows what the store
 * holds: the files, their total, the uploads under way and the last error. It keeps no state of
 * its own and does not enforce the cap, which it only displays.
 */
import type { ClipboardEvent } from 'react'
import { Button, DropZone, icons } from '../../kit/index.ts'
import { DeliveryAttachmentPreview } from '../attachments/delivery-attachment-preview.tsx'
import { formatMb } from '../attachments/file-size.ts'
import { type DeliveryDraft, MAX_ATTACHMENT_BYTES } from './delivery-draft.ts'
import './attachment-uploader.css'

/** Takes files that are picked, dropped, or pasted while it has the focus. */
export function AttachmentUploader({ useDraft }: { useDraft: DeliveryDraft }) {
  const { draftId, attachments, picking, uploading, uploadError, sending } = useDraft()
  const { pickFiles, attachDropped, attachPasted, removeAttachment } = useDraft.getState()
  // Sums the files in `attachments`; uploads under way are told beside it as a number.
  const total = attachments.reduce((sum, { size }) => sum + size, 0)
  const paste = (event: ClipboardEvent) => {
    const files = [...event.clipboardData.files]
    // A paste without files, such as plain text, goes on as usual. One with files is stopped here,
    // so that neither the browser nor a handler further out takes it as well.
    if (files.length === 0) return
    event.preventDefault()
    event.stopPropagation()
    void attachPasted(files)
  }
  // The negative `tabIndex` lets a click focus the area, which it needs to receive pastes, without
  // adding a stop for the Tab key.
  return (
    <div className="attachment-uploader" tabIndex={-1} onPaste={paste}>
      <DropZone disabled={sending} onDropped={({ files }) => void attachDropped([...files])}>
        <Button
          size="small"
          icon={icons.attach}
          disabled={sending}
          busy={picking && 'Choosing…'}
          onClick={() => void pickFiles()}
        >
          Attach file
        </Button>
        <span role="status">
          Drag-drop, pick, or paste. {formatMb(total)} / {formatMb(MAX_ATTACHMENT_BYTES)}
          {uploading > 0 && ` · ${uploading} uploading…`}
        </span>
        {uploadError && <small role="alert">{uploadError}</small>}
        <DeliveryAttachmentPreview
          ownerId={draftId}
          attachments={attachments}
          onRemove={(attachmentId) => void removeAttachment(attachmentId)}
          disabled={sending}
        />
      </DropZone>
    </div>
  )
}
