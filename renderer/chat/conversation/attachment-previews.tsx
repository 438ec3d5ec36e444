import { use, useEffect, useState } from 'react'
import type { MarkedAttachment } from '../../../window-bridge/attachment-markers.ts'
import { type Result, settle } from '../../../window-bridge/result.ts'
import { OneLine } from '../../kit/index.ts'
import { TurnMedia } from './answer-picture.tsx'
import { findNamedMedia } from './named-media.ts'
import './attachment-previews.css'

/** The files that a model named in its answer. */
export function AttachmentPreviews({ attachments }: { attachments: readonly MarkedAttachment[] }) {
  if (!attachments.length) return null
  return (
    <div className="attachment-previews">
      {attachments.map((attachment, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: one file may be named twice.
        <AttachmentPreview key={index} attachment={attachment} />
      ))}
    </div>
  )
}

function AttachmentPreview({ attachment }: { attachment: MarkedAttachment }) {
  const { kind, path, caption, filename } = attachment
  if (kind === 'image') return <PicturePreview path={path} caption={caption} name={caption || filename} />
  return (
    <div className="attachment-file">
      <span>{kind}</span>
      <OneLine>{filename || path.split('/').at(-1) || path}</OneLine>
    </div>
  )
}

type PicturePreviewProps = { path: string; caption: string | undefined; name: string | undefined }

function PicturePreview({ path, caption, name }: PicturePreviewProps) {
  const [read, setRead] = useState<Result<{ dataUrl: string }>>()
  const made = findNamedMedia(use(TurnMedia), path)?.dataUrl
  const picture: typeof read = made ? { ok: true, dataUrl: made } : read
  useEffect(() => {
    if (made) return
    let isWanted = true
    setRead(undefined)
    settle(tarvio.readImageAsDataUrl(path)).then((answer) => {
      if (!isWanted) return
      if (!answer.ok) setRead(answer)
      else setRead(answer.value ? { ok: true, ...answer.value } : { ok: false, error: 'preview unavailable' })
    })
    return () => {
      isWanted = false
    }
  }, [path, made])
  return (
    <figure className="attachment-picture">
      {picture?.ok ? (
        <img src={picture.dataUrl} alt={name || 'attachment'} draggable={false} />
      ) : (
        <p>{picture ? `Image unavailable: ${picture.error}` : 'Loading preview…'}</p>
      )}
      {caption && <figcaption>{caption}</figcaption>}
    </figure>
  )
}
