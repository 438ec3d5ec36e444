import { type ReactNode, useState } from 'react'
import { StatusDot } from './status-dot.tsx'
import './live-picture.css'

type LivePictureProps = {
  /** An address; null until there is one. */
  picture: string | null
  /** What stands there until then. */
  icon: ReactNode
  /** `whole` keeps all of it in sight, where `filled` cuts it to the shape of its place. */
  fit?: 'filled' | 'whole'
  /** Says in a corner that it follows what happens. */
  live?: boolean
  /** Over its corners. */
  children?: ReactNode
}

/** The picture of a page or a screen, as it is now or was then. Its place decides its size. */
export function LivePicture({ picture, icon, fit = 'filled', live = false, children }: LivePictureProps) {
  /** Its file may have been cut off by a crash. */
  const [damaged, setDamaged] = useState<string | null>(null)
  return (
    <span className="kit-live-picture" data-fit={fit}>
      {picture && picture !== damaged ? (
        <img src={picture} alt="" draggable={false} onError={() => setDamaged(picture)} />
      ) : (
        icon
      )}
      {live && (
        <span className="kit-live-picture-sign">
          <StatusDot state="complete" /> LIVE
        </span>
      )}
      {children}
    </span>
  )
}
