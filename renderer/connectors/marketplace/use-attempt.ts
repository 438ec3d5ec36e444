import { useEffect, useRef, useState } from 'react'
import { BRIDGE_MISSING } from '../../../window-bridge/bridge-transport.ts'
import { type Result, settle } from '../../../window-bridge/result.ts'

type Texts = {
  /** When it failed without a reason. */
  failed: string
  /** When the request itself broke without one. */
  broken: string
}

/** Connects something for a dialog, and tells why the last attempt has failed. It goes on when the dialog is closed. */
export function useAttempt() {
  const isShown = useRef(false)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  /** `onDone` hears whether the dialog is still there: another one may be open by then. */
  async function attempt(call: Promise<Result>, { failed, broken }: Texts, onDone: (isShown: boolean) => void) {
    setBusy(true)
    setError(null)
    const answer = await settle(call)
    setBusy(false)
    if (!answer.ok) setError(answer.error || broken)
    else if (answer.value.ok) onDone(isShown.current)
    else if (answer.value.error === BRIDGE_MISSING) {
      setError('Tarvio bridge unavailable — restart the app and try again.')
    } else setError(answer.value.error || failed)
  }
  return { busy, error, attempt }
}
