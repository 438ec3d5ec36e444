import { useEffect, useRef, useState } from 'react'
import type { BrowserRecordingEntry } from '../../../window-bridge/browser.ts'
import { type IconDrawing, icons } from '../../kit/index.ts'
import type { ReplayPictures } from './replay-pictures.ts'

const NEAR_VIEW = '200px'

const ICONS: Record<string, IconDrawing | undefined> = {
  navigate: icons.compass,
  open: icons.compass,
  click: icons.pointer,
  type: icons.keyboard,
  press: icons.keyboard,
  scroll: icons.scroll,
  back: icons.back,
  forward: icons.closed,
  new_tab: icons.browserWindow,
}

type StepPictureProps = {
  entry: BrowserRecordingEntry
  pictures: ReplayPictures
  iconSize: number
  /** It is what the user looks at. */
  isShown?: boolean
}

/** The page after a step, fetched when it comes near the view; the sign of the action until then. */
export function StepPicture({ entry, pictures, iconSize, isShown = false }: StepPictureProps) {
  const { action, screenshotFile: file } = entry
  const place = useRef<HTMLSpanElement>(null)
  const [picture, setPicture] = useState<string | null>(null)
  useEffect(() => {
    setPicture(null)
    if (!file) return
    let isWanted = true
    const observer = new IntersectionObserver(
      ([seen]) => {
        if (!seen?.isIntersecting) return
        observer.disconnect()
        void pictures.get(file, isShown).then((found) => isWanted && setPicture(found))
      },
      { rootMargin: NEAR_VIEW },
    )
    observer.observe(place.current!)
    return () => {
      isWanted = false
      observer.disconnect()
    }
  }, [file, pictures, isShown])
  const Icon = (Object.hasOwn(ICONS, action) && ICONS[action]) || icons.browserWindow
  return (
    <span ref={place} className="replay-picture">
      {picture ? <img src={picture} alt="" draggable={false} /> : <Icon size={iconSize} />}
    </span>
  )
}
