import { useEffect, useState } from 'react'

const SHOWN_MS = 2500

/** An error that goes by itself. The next one takes its place, for as long. */
export function useBriefError() {
  const [error, setError] = useState<{ key: number; text: string } | null>(null)
  useEffect(() => {
    if (!error) return
    const timer = setTimeout(() => setError(null), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [error])
  return { error, tell: (text: string) => setError((last) => ({ key: (last?.key ?? 0) + 1, text })) }
}
