import { useState } from 'react'
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import * as icons from '../icons.ts'
import './image-card.css'

type ImageCardProps = { src: string | undefined; alt: string | undefined }

/** A picture of a text. It opens outside, unless it is part of the text itself. */
export function ImageCard({ src, alt }: ImageCardProps) {
  const [failedSrc, setFailedSrc] = useState<string>()
  const address = src?.startsWith('data:') ? undefined : src
  const open = () => {
    if (address) withoutWaiting(tarvio.openExternal(address))
  }
  const isShown = src !== undefined && src !== '' && failedSrc !== src
  return (
    <button type="button" className="kit-image-card" data-failed={!isShown} title={address} onClick={open}>
      {isShown ? (
        <>
          <img
            src={src}
            alt={alt || 'Image'}
            loading="lazy"
            draggable={false}
            referrerPolicy="no-referrer"
            onError={() => setFailedSrc(src)}
          />
          {alt && <span>{alt}</span>}
        </>
      ) : (
        <>
          <icons.language size={14} />
          <span>Image unavailable{alt && ` — ${alt}`}</span>
        </>
      )}
    </button>
  )
}
