/*
 * Mounting the dialog starts a WhatsApp pairing, and unmounting stops it. The effect keeps what
 * startWhatsAppPairing returns in state, and PairingDialog follows its phase through the hook that
 * comes with it, drawing the QR text as an SVG.
 */
import { useEffect, useState } from 'react'
import { encode } from 'uqr'
import { Button } from '../../kit/index.ts'
import { SetupDialog } from './setup-dialog.tsx'
import { startWhatsAppPairing } from './whatsapp-pairing.ts'

type Started = ReturnType<typeof startWhatsAppPairing>

export function AddWhatsAppModal({ onClose }: { onClose: () => void }) {
  const [pairing, setPairing] = useState<Started | null>(null)
  // `onClose` must stay the same function between renders, or each new one would stop the pairing
  // and begin another.
  useEffect(() => {
    const started = startWhatsAppPairing(tarvioDaemon, onClose)
    setPairing(started)
    return started.stop
  }, [onClose])
  // Null until the effect has run. The dialog is a component of its own because `usePairing` is a
  // hook and can't be called conditionally.
  return pairing && <PairingDialog usePairing={pairing.usePairing} onClose={onClose} />
}

function PairingDialog({ usePairing, onClose }: { usePairing: Started['usePairing']; onClose: () => void }) {
  const { phase, qr, error } = usePairing()
  return (
    <SetupDialog
      title="Pair WhatsApp"
      width={420}
      onClose={onClose}
      footer={<Button onClick={onClose}>{phase === 'connected' ? 'Done' : 'Cancel'}</Button>}
    >
      <ol>
        <li>Open WhatsApp on your phone.</li>
        <li>Settings → Linked Devices → Link a Device.</li>
        <li>Scan the code below.</li>
      </ol>
      <div className="messaging-pairing" role="status" data-phase={phase}>
        {phase === 'init' && 'Starting connector…'}
        {phase === 'awaiting-qr' && (qr ? <QrCode text={qr} /> : `Generating code… ${error ?? ''}`)}
        {phase === 'connected' && 'Linked.'}
        {phase === 'error' && error}
      </div>
    </SetupDialog>
  )
}

function QrCode({ text }: { text: string }) {
  const { data, size } = encode(text, { border: 0 })
  // One closed unit square for each dark cell: x 3, y 2 gives `M3 2h1v1h-1z`. Light cells give an
  // empty array, which flatMap drops.
  const squares = data.flatMap((row, y) => row.flatMap((isDark, x) => (isDark ? [`M${x} ${y}h1v1h-1z`] : [])))
  return (
    <svg viewBox={`0 0 ${size} ${size}`} width={200} height={200} shapeRendering="crispEdges" role="img">
      <title>The code to scan</title>
      <path d={squares.join('')} />
    </svg>
  )
}
