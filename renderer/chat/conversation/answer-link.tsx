import { type ReactNode, useState } from 'react'
import { hostnameOf } from '../../../window-bridge/hostname-of.ts'
import { Link } from '../../kit/index.ts'
import { SiteButton, SiteIcon } from './site-button.tsx'
import { getFaviconUrl } from './web-addresses.ts'

type AnswerLinkProps = {
  address: string
  /** The words of the label. */
  text: string
  children: ReactNode
}

/** A label that only names a place shrinks to the icon of its site; words stay. */
export function AnswerLink({ address, text, children }: AnswerLinkProps) {
  const [hasIcon, setHasIcon] = useState(() => getFaviconUrl(address) !== '')
  const isAddress = /^https?:\/\//.test(text)
  if (hasIcon && (isAddress || namesPlace(text))) {
    return <SiteButton place="text" title={text || address} url={address} onMissing={() => setHasIcon(false)} />
  }
  return (
    <Link address={address}>
      <SiteIcon url={address} />
      {isAddress || !text ? hostnameOf(text || address) : children}
    </Link>
  )
}

/** Files, folders and issues, such as "README.md", "docs/setup" or "repo #42", and labels of one or two characters. */
function namesPlace(label: string): boolean {
  const text = label.trim()
  return text.length < 3 || (/^[\w./-]+(?:\s+#\d+)?$/.test(text) && /[\d_./#-]/.test(text))
}
