import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import type { DeliveryAttachment } from '../../../window-bridge/deliveries.ts'
import { IconButton, icons, ListRow } from '../../kit/index.ts'
import { FileIcon } from './file-icon.tsx'
import { formatSize } from './file-size.ts'
import './delivery-attachment-preview.css'

type DeliveryAttachmentPreviewProps = {
  /** A delivery, or the draft of one. */
  ownerId: string
  attachments: DeliveryAttachment[] | undefined
  /** Left out where nothing can be removed. */
  onRemove?: (attachmentId: string) => void
  disabled?: boolean
}

export function DeliveryAttachmentPreview(props: DeliveryAttachmentPreviewProps) {
  const { ownerId, attachments, onRemove, disabled } = props
  if (!attachments?.length) return null
  return (
    <ul className="delivery-attachments">
      {attachments.map((attachment, place) => {
        const { id, name, size, mimeType } = attachment
        const save = () => withoutWaiting(tarvio.saveDeliveryAttachmentAs(ownerId, id, name))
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
                    onClick={save}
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
  )
}

function Picture({ ownerId, attachment }: { ownerId: string; attachment: DeliveryAttachment }) {
  const { id, kind, thumbnailPath } = attachment
  if (kind !== 'image' || !thumbnailPath) return <FileIcon kind={kind} size={22} />
  const address = `tarvio-attachment://${encodeURIComponent(ownerId)}/${encodeURIComponent(id)}/thumb`
  const hide = ({ currentTarget }: { currentTarget: HTMLElement }) => {
    currentTarget.style.visibility = 'hidden'
  }
  return <img src={address} alt="" onError={hide} />
}
