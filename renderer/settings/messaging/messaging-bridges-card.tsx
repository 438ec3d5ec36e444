import { useState } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import { Button, SettingsRow } from '../../kit/index.ts'
import { useDaemonStatus } from './daemon-status.ts'
import { KeepAvailableWhenPluggedInRow } from './keep-available-row.tsx'
import { useBriefText, usePolled } from './use-polled.ts'

const BRIDGE_INTERVAL_MS = 5_000
const ERROR_SHOWN_MS = 3_000

/** Whether messages from outside reach Tarvio at all. */
export function MessagingBridgesCard() {
  const isRunning = useDaemonStatus()?.daemon === 'ok'
  const { answer } = usePolled(() => tarvioDaemon.bridgeStatus(), BRIDGE_INTERVAL_MS)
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
  return (
    <div className="settings-card">
      <SettingsRow label="Background service" control={<span>{isRunning ? 'Running' : 'Not running'}</span>} />
      <hr />
      <SettingsRow
        label="Tarvio brain bridge"
        description={describeBridge(answer ? answer.ok && answer.value.alive : null)}
        control={null}
      />
      <hr />
      <SettingsRow
        label="Bridges"
        description={error ?? 'Force every messaging bridge to stop and reconnect.'}
        control={
          <Button busy={busy && 'Reconnecting…'} onClick={() => void reconnectAll()}>
            Reconnect all
          </Button>
        }
      />
      <hr />
      <KeepAvailableWhenPluggedInRow />
    </div>
  )
}

function describeBridge(isAlive: boolean | null): string {
  if (isAlive === null) return 'Checking…'
  return isAlive
    ? 'Connected — phone messages reach the full Tarvio brain (tools, agents, memory)'
    : 'Unreachable — phone messages are getting the chat-only fallback'
}
