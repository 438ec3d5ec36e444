import { IconContext } from '@phosphor-icons/react/dist/lib/context'
import { MotionConfig } from 'motion/react'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { copyAsWritten } from './copied-text.ts'
import { focusHomeOfPage, holdFocus } from './focus.ts'
import { markMissingGraphicsCard } from './graphics-card.ts'
import { markKeyboardUse } from './keyboard-use.ts'
import { OpenThings } from './open-things.ts'
import { PageFrameContext } from './page-frame.ts'
import { PopoverLayerProvider } from './popover-layer.tsx'
import { ignoreStrayClicks } from './stray-clicks.ts'
import './theme.css'
import './page-root.css'

/** Words beside an icon, or the label of its button, tell what it means; by itself it would be read as a nameless image. */
const silentIcons = { 'aria-hidden': true }

/** Goes around everything that a window shows. */
export function PageRoot({ children }: { children: ReactNode }) {
  const [openThings] = useState(() => new OpenThings())
  const page = useRef<HTMLDivElement>(null)
  const [dialogs, setDialogs] = useState<HTMLElement | null>(null)
  const frame = useMemo(() => ({ openThings, dialogs }), [openThings, dialogs])
  useEffect(() => openThings.listen(document), [openThings])
  useEffect(ignoreStrayClicks, [])
  useEffect(markKeyboardUse, [])
  useEffect(copyAsWritten, [])
  useEffect(markMissingGraphicsCard, [])
  useEffect(() => holdFocus(page.current!, focusHomeOfPage), []) // pop-ups and dialogs hold theirs

  return (
    <MotionConfig reducedMotion="user">
      <IconContext value={silentIcons}>
        <PageFrameContext value={frame}>
          <PopoverLayerProvider>
            <div ref={page} className="kit-page">
              {children}
            </div>
          </PopoverLayerProvider>
          <div ref={setDialogs} />
        </PageFrameContext>
      </IconContext>
    </MotionConfig>
  )
}
