import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { type Result, settle } from '../../../window-bridge/result.ts'

/**
 * Asks again and again while the component is shown, and whenever the user comes back to the window. null until the first
 * answer.
 */
export function usePolled<Value>(ask: () => Promise<Value>, intervalMs: number) {
  const [answer, setAnswer] = useState<Result<{ value: Value }> | null>(null)
  const askNow = useEffectEvent(ask)
  const refresh = useRef(async () => {})
  useEffect(() => {
    let isShown = true
    const read = async () => {
      const next = await settle(askNow())
      if (isShown) setAnswer(next)
    }
    refresh.current = read
    void read()
    const timer = setInterval(read, intervalMs)
    addEventListener('focus', read)
    return () => {
      isShown = false
      clearInterval(timer)
      removeEventListener('focus', read)
    }
  }, [intervalMs])
  return { answer, refresh: useCallback(() => refresh.current(), []) }
}

/** A text that disappears by itself. */
export function useBriefText(lifetimeMs: number) {
  const [text, setText] = useState<string | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (next: string | null) => {
      clearTimeout(timer.current)
      setText(next)
      if (next) timer.current = setTimeout(() => setText(null), lifetimeMs)
    },
    [lifetimeMs],
  )
  return [text, show] as const
}
