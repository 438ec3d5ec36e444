import { useState } from 'react'
import './avatar.css'

type AvatarProps = {
  /** Agents are round, the user is square in conversations and round in account menus. */
  of: 'agent' | 'user' | 'account'
  size: number
  /** Shown while there is no picture, and for good after one failed to load. */
  initials: string
  picture?: string | null | undefined
  /** Only where no name stands beside the picture. */
  alt?: string
}

const initialsShare = { agent: 0.38, user: 0.42, account: 0.42 }

export function Avatar({ of, size, initials, picture, alt = '' }: AvatarProps) {
  const [hasFailed, setHasFailed] = useState(false)
  const radius = of === 'user' ? Math.max(4, Math.round(size * 0.21)) : '50%'
  const exactFontSize = size * initialsShare[of]
  const fontSize = of === 'agent' ? exactFontSize : Math.round(exactFontSize)
  const showsPicture = Boolean(picture) && !hasFailed
  // A picture that has to be cut out costs the browser much, and there may be a thousand agents.
  if (of === 'agent' && picture) {
    const look = { width: size, height: size, borderRadius: radius, backgroundImage: `url("${picture}")` }
    return <span className="kit-avatar" data-of={of} style={look} {...(alt && { role: 'img', 'aria-label': alt })} />
  }
  return (
    <span
      className="kit-avatar"
      data-of={of}
      data-filled={!showsPicture}
      style={{ width: size, height: size, borderRadius: radius, fontSize }}
    >
      {showsPicture ? (
        <img src={picture!} alt={alt} referrerPolicy="no-referrer" onError={() => setHasFailed(true)} />
      ) : (
        initials
      )}
    </span>
  )
}
