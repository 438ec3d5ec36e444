/*
 * A settings row shows server mode and switches it. The status is read on mount and again after a
 * switch, without polling in between, and both the label and what the button does follow from it.
 */
import { useEffect, useState } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ServerModeStatus } from '../../../window-bridge/server-mode.ts'
import { Button, Note, SettingsRow, StatusDot } from '../../kit/index.ts'
import { useBriefText } from './use-polled.ts'

const ERROR_SHOWN_MS = 4_000

/** Keeps the computer awake, so that messages are answered at any time. */
export function KeepAvailableWhenPluggedInRow() {
  // Null until a reading succeeds; the text is then 'Checking...' and the button is disabled.
  const [status, setStatus] = useState<Pick<ServerModeStatus, 'enabled' | 'onAcPower'> | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, showError] = useBriefText(ERROR_SHOWN_MS)
  useEffect(() => {
    tarvio.getServerModeStatus().then(setStatus, (failure) => showError(errorMessage(failure)))
  }, [showError])
  const isOn = status?.enabled === true
  const toggle = async () => {
    setBusy(true)
    showError(null)
    try {
      const answer = isOn ? await tarvio.disableServerMode() : await tarvio.enableServerMode()
      if (!answer.ok) showError(answer.error || 'Could not update this setting.')
      // Read after a refusal too, so the row shows what really holds and not what was asked for.
      // It also brings `onAcPower` up to date.
      setStatus(await tarvio.getServerModeStatus())
    } catch (failure) {
      showError(errorMessage(failure))
    }
    setBusy(false)
  }
  // Power is needed only to turn the mode on: on battery the button is disabled while the mode is
  // off, but an enabled mode can still be turned off.
  return (
    <>
      <SettingsRow
        label="Keep Tarvio available when plugged in"
        description={
          <>
            Keeps this Mac awake on power so Telegram, WhatsApp, and Slack can reach Tarvio right away. Battery sleep
            settings are left alone.
            <br />
            Turning it on may ask for Mac admin permission because it changes the plugged-in sleep setting.
          </>
        }
        control={
          <div className="messaging-actions">
            <span role="status">
              <StatusDot state={isOn ? 'complete' : 'idle'} /> {describe(status)}
            </span>
            <Button busy={busy && 'Updating...'} disabled={!isOn && !status?.onAcPower} onClick={() => void toggle()}>
              {isOn ? 'Turn off' : 'Turn on'}
            </Button>
          </div>
        }
      />
      {error && <Note tone="warn">{error}</Note>}
    </>
  )
}

/**
 * `enabled` is tested before power, so a Mac on battery with the mode on says 'On' and not 'Plug
 * in to enable'.
 */
function describe(status: Pick<ServerModeStatus, 'enabled' | 'onAcPower'> | null): string {
  if (!status) return 'Checking...'
  if (status.enabled) return 'On'
  return status.onAcPower ? 'Off' : 'Plug in to enable'
}
