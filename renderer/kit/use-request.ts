import { useRef, useState } from 'react'
import { errorMessage } from '../../window-bridge/result.ts'

type Outcome = { success: true } | { success: false; error: string }

/** A change that a form asks for: one at a time, and why the last one failed. */
export function useRequest(fallbackError: string) {
  const isRunning = useRef(false)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const run = async (change: () => Promise<Outcome>, onDone: () => void) => {
    if (isRunning.current) return
    isRunning.current = true
    setBusy(true)
    setError('')
    const answer = await change().catch((failure) => ({ success: false as const, error: errorMessage(failure) }))
    isRunning.current = false
    setBusy(false)
    if (answer.success) onDone()
    else setError(answer.error || fallbackError)
  }
  return { busy, error, run, clearError: () => setError('') }
}
