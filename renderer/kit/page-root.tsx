import { MotionConfig } from 'motion/react'
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { markKeyboardUse } from './keyboard-use.ts'
import { OpenThings } from './open-things.ts'
import { PageFrameContext } from './page-frame.ts'
import { PopoverLayerProvider } from './popover-layer.tsx'
import './theme.css'

/** Goes around everything that a window shows. */
export function PageRoot({ children }: { children: ReactNode }) {
  const [openThings] = useState(() => new OpenThings())
  const [dialogs, setDialogs] = useState<HTMLElement | null>(null)
  const frame = useMemo(() => ({ openThings, dialogs }), [openThings, dialogs])
  useEffect(() => openThings.listen(document), [openThings])
  useEffect(markKeyboardUse, [])

  return (
    <MotionConfig reducedMotion="user">
      <PageFrameContext value={frame}>
        <PopoverLayerProvider>{children}</PopoverLayerProvider>
        <div ref={setDialogs} />
      </PageFrameContext>
    </MotionConfig>
  )
}
