import { type MouseEvent, useState } from 'react'
import * as icons from '../icons.ts'
import { decodePath, openAddress } from './open-address.ts'
import './image-card.css'

type ImageCardProps = { src: string | undefined; alt: string | undefined }

/**
 * A picture of a text. It opens outside, unless it is part of the text itself. One of the web is fetched only when the user wants
 * it: a stranger's mail can have a model write an address that tells its server what else the model has read.
 */
export function ImageCard({ src, alt }: ImageCardProps) {
  const [failedSrc, setFailedSrc] = useState<string>()
  const [made, setMade] = useState<{ src: string; dataUrl: string }>()
  const [wantedSrc, setWantedSrc] = useState<string>()
  const address = src?.startsWith('data:') ? undefined : src
  const open = ({ currentTarget }: MouseEvent) => {
    const isInLink = currentTarget.closest('.kit-link') // which opens instead
    if (address && !isInLink) openAddress(address)
  }
  const show = (event: MouseEvent) => {
    event.stopPropagation() // of a link around it
    setWantedSrc(src)
  }
  /** Agents name the pictures that they have made by their place on the disk. */
  const readFile = async (path: string) => {
    const isFile = path.startsWith('/') && made?.src !== path
    const picture = isFile ? await tarvio.readImageAsDataUrl(decodePath(path)).catch(() => null) : null
    if (picture) setMade({ src: path, dataUrl: picture.dataUrl })
    else setFailedSrc(path)
  }
  const site = src && wantedSrc !== src ? siteOf(src) : ''
  if (site) {
    return (
      <button type="button" className="kit-image-card" data-empty title={src} onClick={show}>
        <icons.language size={14} />
        <span>
          Show picture from {site}
          {alt && ` — ${alt}`}
        </span>
      </button>
    )
  }
  const isShown = src !== undefined && src !== '' && failedSrc !== src
  return (
    <button type="button" className="kit-image-card" data-empty={!isShown || undefined} title={address} onClick={open}>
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

/** Empty for a picture that is not fetched from the web. */
function siteOf(src: string): string {
  const address = URL.parse(src, document.baseURI)
  return address && /^https?:$/.test(address.protocol) && address.host !== location.host ? address.host : ''
}
