/*
 * Lists the files of a delivery or of a draft, with a picture, size and type for each. Saving a
 * file goes straight to the bridge, and a failure is kept and shown here. Removing one is left to
 * the caller, who owns the list and passes it in again once it has changed.
 */
import { useState } from 'react'
import type { DeliveryAttachment } from '../../../window-bridge/deliveries.ts'
import { settle } from '../../../window-bridge/result.ts'
import { IconButton, icons, ListRow, Note } from '../../kit/index.ts'
import { FileIcon } from './file-icon.tsx'
import { formatSize } from './file-size.ts'
import './delivery-attachment-preview.css'

type DeliveryAttachmentPreviewProps = {
  /** A delivery, or the draft of one. */
  ownerId: string
  attachments: DeliveryAttachment[] | undefined
  /** Left out where nothing can be removed. */
  onRemove?: (attachmentId: string) => void
  /**
   * Blocks the removal only; files can still be downloaded.
   */
  disabled?: boolean
}

export function DeliveryAttachmentPreview(props: DeliveryAttachmentPreviewProps) {
  const { ownerId, attachments, onRemove, disabled } = props
  const [failure, setFailure] = useState<string | null>(null)
  // Stands after `useState`, since hooks have to run in the same order on each render. A missing
  // list and an empty one are treated alike.
  if (!attachments?.length) return null
  const save = async ({ id, name }: DeliveryAttachment) => {
    // Takes away the message of an earlier attempt, which may have been about another file.
    setFailure(null)
    const call = await settle(tarvio.saveDeliveryAttachmentAs(ownerId, id, name))
    // The call itself can break, or it can succeed and bring an answer that says no. Both shapes
    // have `ok`, so they are brought together and checked once. An answer that is not ok and has
    // no `error` shows no message.
    const answer = call.ok ? call.value : call
    if (!answer.ok && 'error' in answer) setFailure(`${name} was not saved: ${answer.error}`)
  }
  return (
    <>
      <ul className="delivery-attachments">
        {attachments.map((attachment, place) => {
          const { id, name, size, mimeType } = attachment
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: files that are alike have one id.
            <li key={`${place} ${id}`}>
              <ListRow
                picture={<Picture ownerId={ownerId} attachment={attachment} />}
                title={name}
                detail={`${formatSize(size)} · ${mimeType}`}
                trailing={
                  <>
                    <IconButton
                      place="row"
                      icon={icons.download}
                      label={`Download ${name}`}
                      title="Download"
                      onClick={() => void save(attachment)}
                    />
                    {onRemove && (
                      <IconButton
                        place="row"
                        icon={icons.close}
                        label={`Remove ${name}`}
                        title="Remove"
                        disabled={disabled}
                        onClick={() => onRemove(id)}
                      />
                    )}
                  </>
                }
              />
            </li>
          )
        })}
      </ul>
      {failure && <Note tone="warn">{failure}</Note>}
    </>
  )
}

function Picture({ ownerId, attachment }: { ownerId: string; attachment: DeliveryAttachment }) {
  const { id, kind, thumbnailPath } = attachment
  // An image without a thumbnail gets the drawn icon too, just like files of other kinds.
  if (kind !== 'image' || !thumbnailPath) return <FileIcon kind={kind} size={22} />
  // Encoded so that a character with a meaning in addresses stays part of its id: `a/b` becomes
  // `a%2Fb` and adds no further step to the path.
  const address = `tarvio-attachment://${encodeURIComponent(ownerId)}/${encodeURIComponent(id)}/thumb`
  // A hidden picture keeps its space, so the row does not shift when the thumbnail can't be
  // loaded.
  const hide = ({ currentTarget }: { currentTarget: HTMLElement }) => {
    currentTarget.style.visibility = 'hidden'
  }
  return <img src={address} alt="" onError={hide} />
}
