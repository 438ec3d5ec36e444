/** What the connections panel says of the daemon and the bridge where no other card does. */
import { useState } from 'react'
import { settle } from '../../../window-bridge/result.ts'
import { Button, ConnectionCard, Note, StatusDot } from '../../kit/index.ts'
import { useBridgeHealth, useReconnectAll } from './bridge-health.ts'

/** The app's server begins to listen again within this time. */
const RESPAWN_MS = 2_000

/**
 * `installed` comes from the parent, so a finished install shows here only when the parent hands
 * down a new status; until then the Start button is back.
 */
export function ServiceStatusCard({ installed }: { installed: boolean }) {
  const [busy, setBusy] = useState(false)
  const start = async () => {
    setBusy(true)
    await settle(tarvioDaemon.install()) // the card shows what becomes of it
    setBusy(false)
  }
  return (
    <ConnectionCard
      logo={<StatusDot state={installed ? 'complete' : 'idle'} size={8} />}
      title="Background service"
      state={
        installed
          ? 'Running. Your phone bridges keep working even when Tarvio is closed.'
          : 'Not running yet. Click Start to enable always-on phone bridges.'
      }
      action={
        !installed && (
          <Button busy={busy && '…'} onClick={() => void start()}>
            Start
          </Button>
        )
      }
    />
  )
}

export function BrainBridgeCard() {
  const { isAlive, refresh } = useBridgeHealth()
  const [busy, setBusy] = useState(false)
  // After a respawn that succeeded, the button stays busy for the waiting time and the new
  // reading. Without the wait, the reading could come before the server listens and say
  // unreachable once more. After a failure there is neither, and the button is free at once.
  const respawn = async () => {
    setBusy(true)
    const outcome = await settle(tarvioDaemon.respawnBridge())
    if (outcome.ok) {
      await new Promise((resolve) => setTimeout(resolve, RESPAWN_MS))
      await refresh()
    }
    setBusy(false)
  }
  // Null is tested first, or a bridge that has not been asked yet would be called unreachable. The
  // button below likewise needs exactly false.
  const { dot, text } = BRIDGE_STATES[isAlive === null ? 'unknown' : isAlive ? 'alive' : 'unreachable']
  return (
    <ConnectionCard
      logo={<StatusDot state={dot} size={8} />}
      title="Tarvio brain bridge"
      state={text}
      action={
        isAlive === false && (
          <Button kind="primary" busy={busy && '…'} onClick={() => void respawn()}>
            Reconnect brain
          </Button>
        )
      }
    />
  )
}

/**
 * `as const` keeps each `dot` a literal type instead of a plain string. The object may stand below
 * the card, since it is read only when the card renders.
 */
const BRIDGE_STATES = {
  unknown: { dot: 'idle', text: 'Checking…' },
  alive: { dot: 'complete', text: 'Connected. Phone messages reach the full Tarvio brain (tools, agents, memory).' },
  unreachable: {
    dot: 'passing',
    text: 'Unreachable. Phone messages are getting the chat-only fallback. Click Reconnect to restart the bridge.',
  },
} as const

/**
 * Refusals and thrown errors both arrive here as text in `error`, because useReconnectAll catches
 * them, so the click handler needs no catch of its own.
 */
export function ReconnectAllRow() {
  const { busy, error, reconnectAll } = useReconnectAll()
  return (
    <>
      <ConnectionCard
        logo={null}
        title="Bridges"
        state="Force every messaging bridge to stop and reconnect."
        action={
          <Button kind="primary" busy={busy && 'Reconnecting…'} onClick={() => void reconnectAll()}>
            Reconnect all
          </Button>
        }
      />
      {error && <Note tone="warn">{error}</Note>}
    </>
  )
}
