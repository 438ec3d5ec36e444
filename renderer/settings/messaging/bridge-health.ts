/** Whether messages from outside reach Tarvio at all, and the way to connect everything anew. */
import { useState } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import { useBriefText, usePolled } from './use-polled.ts'

const BRIDGE_INTERVAL_MS = 5_000
const ERROR_SHOWN_MS = 3_000

/** `isAlive` is null until the first answer. */
export function useBridgeHealth() {
  const { answer, refresh } = usePolled(() => tarvioDaemon.bridgeStatus(), BRIDGE_INTERVAL_MS)
  return { isAlive: answer ? answer.ok && answer.value.alive : null, refresh }
}

export function useReconnectAll() {
  const [busy, setBusy] = useState(false)
  const [error, showError] = useBriefText(ERROR_SHOWN_MS)
  const reconnectAll = async () => {
    setBusy(true)
    showError(null)
    try {
      const outcome = await tarvioDaemon.reconnectAll()
      if (!outcome.ok) showError(outcome.error || 'Reconnect failed')
    } catch (failure) {
      showError(errorMessage(failure))
    }
    setBusy(false)
  }
  return { busy, error, reconnectAll }
}
