import { createContext, useContext, useEffect, useState } from 'react'
import type { OpenThing, OpenThings } from './open-things.ts'

/** What `PageRoot` holds for the components of its page. `dialogs` is where dialogs and toasts are drawn. */
export const PageFrameContext = createContext<{ openThings: OpenThings; dialogs: HTMLElement | null } | null>(null)

/** Around the content of each pop-up and dialog, so that what opens in there knows where it came from. */
export const OpenedFromContext = createContext<OpenThing | null>(null)

export function usePageFrame() {
  const frame = useContext(PageFrameContext)
  if (!frame) throw new Error('Components that float need a PageRoot around the page')
  return frame
}

/** Closes a pop-up or dialog by a press outside and by Escape, as far as it gives the answers to them. */
export function useOpenThing(isOpen: boolean, answers: Omit<OpenThing, 'openedFrom'>): OpenThing {
  const { openThings } = usePageFrame()
  const openedFrom = useContext(OpenedFromContext)
  const [thing] = useState<OpenThing>({ ...answers, openedFrom })
  useEffect(() => void Object.assign(thing, answers))
  useEffect(() => (isOpen ? openThings.add(thing) : undefined), [isOpen, openThings, thing])
  return thing
}
