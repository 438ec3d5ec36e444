import { PRIVATE_NAMES } from '../../window-bridge/private-names.ts'
import { getFaviconUrl } from '../chat/conversation/web-addresses.ts'
import { LogoOrLetter } from '../kit/index.ts'
import { hostnameColor } from './hostname-color.ts'

/** Marks that turn the writing direction, and the like. */
const UNSEEN = /^[\p{Cf}\s]+/u

type TabIconProps = {
  url: string
  title: string
  size: number
  /** As the page itself has named it. */
  favIconUrl?: string | undefined
  /** What stands there without a picture: the first letter of the title or, in its colour, of the site. */
  letterOf?: 'title' | 'site' | 'none'
}

/** The icon of a page's site. Names of hosts in the user's own network are asked of nobody. */
export function TabIcon({ url, title, size, favIconUrl, letterOf = 'title' }: TabIconProps) {
  const hostname = URL.parse(url)?.hostname ?? ''
  const isPublic = /\.[a-z][a-z\d-]*$/i.test(hostname) && !PRIVATE_NAMES.test(hostname)
  const pictures = [favIconUrl, isPublic ? getFaviconUrl(url) : null]
  if (letterOf === 'none' && !pictures.some(Boolean)) return null
  const site = hostname || url
  return (
    <LogoOrLetter
      key={url} // a picture that failed is tried again for another page
      pictures={pictures}
      size={size}
      letterless={letterOf === 'none'}
      {...(letterOf === 'site'
        ? { name: site.replace(/^www\./, ''), look: 'badge', color: hostnameColor(site) }
        : { name: title.replace(UNSEEN, '') || 'N' })}
    />
  )
}
