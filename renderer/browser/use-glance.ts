import { type RefObject, useEffect, useState } from 'react'
import type { EmbeddedBrowserState } from '../../window-bridge/browser.ts'
import { settle } from '../../window-bridge/result.ts'

const POLL_MS = 2_000
const PICTURE_WIDTH = 600
/** One that hangs must not keep the others from starting. */
const START_TIMEOUT_MS = 10_000

/** Browsers start one after the other, each being a program of its own. Holds the start that was asked for last. */
export type BrowserStarts = RefObject<Promise<unknown>>

/** Looks at an agent's browser now and then, as long as its card can be seen; the first look opens it. */
export function useGlance(
  agentId: string,
  agentName: string,
  card: RefObject<HTMLElement | null>,
  starts: BrowserStarts,
) {
  const [picture, setPicture] = useState<string | null>(null)
  const [browser, setBrowser] = useState<EmbeddedBrowserState | null>(null)
  useEffect(() => {
    let isSeen = false
    let isOpen = false
    let isLooking = false
    const open = async () => {
      if (!isSeen) return // the user has scrolled on while others started
      const creation = settle(tarvio.embeddedBrowserCreate(agentId, agentName))
      void creation.then(({ ok }) => {
        isOpen = ok
      })
      await Promise.race([creation, new Promise((resolve) => setTimeout(resolve, START_TIMEOUT_MS))])
    }
    const look = async () => {
      if (!isSeen || isLooking || document.hidden) return
      isLooking = true
      if (!isOpen) {
        const running = await settle(tarvio.embeddedBrowserGetState(agentId))
        if (running.ok && running.value) await open()
        else {
          starts.current = starts.current.then(open)
          await starts.current
        }
      }
      const frame = await settle(tarvio.embeddedBrowserGetFrame(agentId, PICTURE_WIDTH))
      const state = await settle(tarvio.embeddedBrowserGetState(agentId))
      isLooking = false
      if (!isSeen) return
      if (frame.ok && frame.value) setPicture(frame.value)
      if (state.ok && state.value) setBrowser(state.value)
    }
    const observer = new IntersectionObserver((changes) => {
      isSeen = changes.at(-1)?.isIntersecting ?? false // several may come together, the latest last
      void look()
    })
    observer.observe(card.current!)
    const timer = setInterval(look, POLL_MS)
    return () => {
      isSeen = false
      observer.disconnect()
      clearInterval(timer)
    }
  }, [agentId, agentName, card, starts])
  return { picture, browser }
}
