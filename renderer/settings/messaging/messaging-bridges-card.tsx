/*
 * One settings card gathers the state of the daemon and the bridge, a button to reconnect
 * everything and, on a Mac, the row that keeps it awake. Daemon and bridge are polled separately,
 * so one line can change before the other.
 */
import { IS_MAC } from '../../is-mac.ts'
import { Button, SettingsRow } from '../../kit/index.ts'
import { useBridgeHealth, useReconnectAll } from './bridge-health.ts'
import { useDaemonStatus } from './daemon-status.ts'
import { KeepAvailableWhenPluggedInRow } from './keep-available-row.tsx'

/** Whether messages from outside reach Tarvio at all. */
export function MessagingBridgesCard() {
  // Also false before the first answer and after a failed one, so the row says 'Not running' then.
  const isRunning = useDaemonStatus().status?.daemon === 'ok'
  const { isAlive } = useBridgeHealth()
  // While there is an error, it takes the place of the row's description.
  const { busy, error, reconnectAll } = useReconnectAll()
  return (
    <div className="settings-card">
      <SettingsRow label="Background service" control={<span>{isRunning ? 'Running' : 'Not running'}</span>} />
      <hr />
      <SettingsRow label="Tarvio brain bridge" description={describeBridge(isAlive)} control={null} />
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
      {IS_MAC && (
        <>
          <hr />
          <KeepAvailableWhenPluggedInRow />
        </>
      )}
    </div>
  )
}

function describeBridge(isAlive: boolean | null): string {
  // Null means that no answer has come yet, and must not be reported as unreachable.
  if (isAlive === null) return 'Checking…'
  return isAlive
    ? 'Connected — phone messages reach the full Tarvio brain (tools, agents, memory)'
    : 'Unreachable — phone messages are getting the chat-only fallback'
}
