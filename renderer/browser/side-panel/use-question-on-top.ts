import { type RefObject, useLayoutEffect, useRef } from 'react'
import type { SidePanelFeedEntry } from './feed.ts'

/** Nearer to the end than this, the user reads the latest. */
const NEAR_END = 80
/** The upper edge of the list fades. */
const FADE = 22

/** Brings the user's last message to the top, so that there is room for what comes after it. */
export function useQuestionOnTop(list: RefObject<HTMLElement | null>, feed: SidePanelFeedEntry[]) {
  const before = useRef({ entries: 0, questions: 0 })
  useLayoutEffect(() => {
    const { entries, questions } = before.current
    const asked = feed.filter(({ kind }) => kind === 'user_message').length
    before.current = { entries: feed.length, questions: asked }
    const view = list.current!
    const isAtEnd = view.scrollHeight - view.scrollTop - view.clientHeight < NEAR_END
    if (asked <= questions && (feed.length <= entries || !isAtEnd)) return
    const last = [...view.querySelectorAll<HTMLElement>('.browser-side-user')].at(-1)
    if (last) view.scrollTop += last.getBoundingClientRect().top - view.getBoundingClientRect().top - FADE
  }, [feed, list])
}
