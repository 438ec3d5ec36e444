import { useState } from 'react'
import * as icons from '../icons.ts'
import { decodePath, openAddress } from './open-address.ts'
import './image-card.css'

type ImageCardProps = { src: string | undefined; alt: string | undefined }

/** A picture of a text. It opens outside, unless it is part of the text itself. */
export function ImageCard({ src, alt }: ImageCardProps) {
  const [failedSrc, setFailedSrc] = useState<string>()
  const [made, setMade] = useState<{ src: string; dataUrl: string }>()
  const address = src?.startsWith('data:') ? undefined : src
  const open = () => {
    if (address) openAddress(address)
  }
  /** Agents name the pictures that they have made by their place on the disk. */
  const readFile = async (path: string) => {
    const isFile = path.startsWith('/') && made?.src !== path
    const picture = isFile ? await tarvio.readImageAsDataUrl(decodePath(path)).catch(() => null) : null
    if (picture) setMade({ src: path, dataUrl: picture.dataUrl })
    else setFailedSrc(path)
  }
  const isShown = src !== undefined && src !== '' && failedSrc !== src
  return (
    <button type="button" className="kit-image-card" data-failed={!isShown} title={address} onClick={open}>
      {isShown ? (
        <>
          <img
            src={made?.src === src ? made.dataUrl : src}
            alt={alt || 'Image'}
            loading="lazy"
            draggable={false}
            referrerPolicy="no-referrer"
            onError={() => void readFile(src)}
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
