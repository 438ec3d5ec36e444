import { PRIVATE_NAMES } from '../../window-bridge/private-names.ts'
import { getFaviconUrl } from '../chat/conversation/index.ts'
import { LogoOrLetter } from '../kit/index.ts'

type TabIconProps = {
  url: string
  title: string
  size: number /** As the page itself has named it. */
  favIconUrl?: string
}

/** The icon of a page's site. Names of hosts in the user's own network are asked of nobody. */
export function TabIcon({ url, title, size, favIconUrl }: TabIconProps) {
  const { hostname = '' } = URL.parse(url) ?? {}
  const isPublic = /\.[a-z-]+$/i.test(hostname) && !PRIVATE_NAMES.test(hostname)
  return <LogoOrLetter pictures={[favIconUrl, isPublic ? getFaviconUrl(url) : null]} name={title || 'N'} size={size} />
}
