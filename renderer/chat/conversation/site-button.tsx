import { type ReactNode, useState } from 'react'
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import { getFaviconUrl } from './web-addresses.ts'
import './site-button.css'

type SiteIconProps = {
  /** Any address of the site. */
  url: string
  /** The site's own picture, where it is known. */
  picture?: string
  /** Called when no icon can be had. */
  onMissing?: () => void
  /** Stands for a missing icon. */
  children?: ReactNode
}

export function SiteIcon({ url, picture, onMissing, children = null }: SiteIconProps) {
  const [failed, setFailed] = useState<string>()
  const address = picture || getFaviconUrl(url)
  if (!address || failed === address) return children
  const onError = () => {
    setFailed(address)
    onMissing?.()
  }
  return (
    <img
      className="site-icon"
      src={address}
      alt=""
      loading="lazy"
      draggable={false}
      referrerPolicy="no-referrer"
      onError={onError}
    />
  )
}

type SiteButtonProps = SiteIconProps & {
  /** Raised in a line of text, among its words, or one of a stack. */
  place: 'citation' | 'text' | 'stack'
  title: string
}

/** A small round button with a site's icon, which opens the page. */
export function SiteButton({ place, title, ...icon }: SiteButtonProps) {
  return (
    <button
      type="button"
      className="site-button"
      data-place={place}
      title={title}
      aria-label={title}
      data-address={place === 'text' ? icon.url : undefined}
      onClick={() => withoutWaiting(tarvio.openExternal(icon.url))}
    >
      <SiteIcon {...icon} />
    </button>
  )
}
