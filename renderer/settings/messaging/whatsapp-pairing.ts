/** Links the user's phone: a code appears, the phone scans it, and the account goes online. */
import { create } from 'zustand'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import type { TarvioDaemonBridge } from '../../../window-bridge/tarvio-daemon-bridge.ts'
import { accountsOf, startDaemon } from './daemon-status.ts'
import { isOnline, isTerminalError, saysLoggedOut } from './messaging-texts.ts'

const ACCOUNT = 'whatsapp:default'
const POLL_MS = 1_500
const LINKED_SHOWN_MS = 800

type Pairing = {
  phase: 'init' | 'awaiting-qr' | 'connected' | 'error'
  /** The text to draw as a code. */
  qr: string | null
  error: string | null
}

/** Begins at once, and ends when `stop` is called. */
export function startWhatsAppPairing(daemon: TarvioDaemonBridge, onClose: () => void) {
  const usePairing = create<Pairing>(() => ({ phase: 'init', qr: null, error: null }))
  const { setState: set } = usePairing
  let isOver = false

  const setUp = async () => {
    const status = await startDaemon()
    await daemon.ensureWhatsAppAccount()
    const account = accountsOf(status).find(({ id }) => id === ACCOUNT)
    // Only a running daemon knows: without one, a good pairing would be thrown away.
    if (status && (!account || saysLoggedOut(account.lastError))) await settle(daemon.resetWhatsAppPairing())
    const answer = await daemon.reconnectConnector(ACCOUNT)
    if (!answer.ok) throw new Error(answer.error || 'reconnect failed')
    if (!isOver) set({ phase: 'awaiting-qr' })
  }

  const poll = async () => {
    const { qr } = await daemon.whatsappQr()
    const status = await settle(daemon.status())
    if (isOver) return
    set({ qr })
    const account = accountsOf(status.ok ? status.value : null).find(({ id }) => id === ACCOUNT)
    const { phase } = usePairing.getState()
    if (isOnline(account)) {
      stop()
      set({ phase: 'connected' })
      timer = setTimeout(onClose, LINKED_SHOWN_MS)
    } else if (account?.lastError && isTerminalError(account.lastError) && phase !== 'init') {
      stop()
      set({ phase: 'error', error: account.lastError })
    } else if (qr) set({ phase: 'awaiting-qr' })
    else if (phase === 'awaiting-qr') set({ error: account?.lastError ?? null }) // it is tried again
  }

  let timer = setInterval(() => void settle(poll()), POLL_MS)
  const stop = () => {
    isOver = true
    clearInterval(timer)
  }
  setUp().catch((error) => {
    if (!isOver) set({ phase: 'error', error: errorMessage(error) })
  })
  return { usePairing, stop }
}
