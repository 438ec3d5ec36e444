import { useLayoutEffect, useRef, useState } from 'react'
import type { BrowserRecordingEntry } from '../../../window-bridge/browser.ts'
import { LivePicture } from '../../kit/index.ts'
import { ActionIcon } from './action-icon.tsx'
import type { ReplaySource } from './replay-source.ts'

const NEAR_VIEW = '200px'

type StepPictureProps = {
  entry: BrowserRecordingEntry
  source: ReplaySource
  iconSize: number
  /** It is what the user looks at. */
  isShown?: boolean
}

/** The page after a step, for as long as it is near the view; the sign of the action until it has come. */
export function StepPicture({ entry, source, iconSize, isShown = false }: StepPictureProps) {
  const { action, screenshotFile: file } = entry
  const place = useRef<HTMLSpanElement>(null)
  const [picture, setPicture] = useState<string | null>(null)
  useLayoutEffect(() => {
    setPicture(file && source.findPicture(file)) // or the sign would flash between two steps
    if (!file) return
    let wish = new AbortController()
    const observer = new IntersectionObserver(
      ([seen]) => {
        wish.abort()
        wish = new AbortController()
        if (seen?.isIntersecting) source.wishPicture(file, isShown, wish.signal, setPicture)
        else setPicture(null)
      },
      { rootMargin: NEAR_VIEW },
    )
    observer.observe(place.current!)
    return () => {
      wish.abort()
      observer.disconnect()
    }
  }, [file, source, isShown])
  return (
    <span ref={place} className="replay-picture">
      <LivePicture
        picture={picture}
        icon={<ActionIcon action={action} size={iconSize} />}
        fit={isShown ? 'whole' : 'filled'}
      />
    </span>
  )
}
