/** For those who listen to the page. */
import { type RefObject, useEffect } from 'react'

/** The last words of an answer are drawn a little after it has ended. */
const DRAWING_MS = 300

/** The answer is read out when it is complete: in the pieces in which it comes, nobody could follow it. */
export function useSpokenAnswer(list: RefObject<HTMLElement | null>, isBusy: boolean) {
  useEffect(() => {
    if (!isBusy) return
    return () => void setTimeout(() => readOut(latestWords(list.current)), DRAWING_MS)
  }, [isBusy, list])
}

/** What came last: an answer, or why there is none. */
function latestWords(list: HTMLElement | null): string {
  const latest = [...(list?.querySelectorAll('.conversation-item') ?? [])].at(-1)
  const texts = latest?.querySelectorAll<HTMLElement>('.answer, .system-message') ?? []
  // biome-ignore lint/performance/useDomNodeTextContent: it would join the last word of a line to the first of the next.
  return Array.from(texts, ({ innerText }) => innerText).join('\n')
}

/** Older browsers can't, and TypeScript doesn't know it yet. */
function readOut(text: string) {
  const { ariaNotify } = document as Document & { ariaNotify?: (text: string) => void }
  if (text) ariaNotify?.call(document, text)
}
