/*
 * Draws the state of the update store as two rows, one for the version with its check button and
 * one for the automatic downloads. The card decides nothing itself: clicks go to the store, and
 * the store's phase comes back as text and as disabled or busy controls.
 */
import { useEffect } from 'react'
import { Button, SettingsRow, Switch } from '../../kit/index.ts'
import { useUpdateCheck } from '../../stores.ts'
import { describeUpdate } from './update-check.ts'

export function UpdateSettingsCard() {
  const { version, autoEnabled, busy, state, open, setAutoEnabled, checkNow } = useUpdateCheck()
  // open returns its own clean-up, so it can serve as the effect as it is: the listeners live
  // exactly as long as the card is mounted.
  useEffect(open, [open])
  return (
    <div className="settings-card">
      <SettingsRow
        label={version ? `Version ${version}` : 'Tarvio'}
        description={<span role="status">{describeUpdate(state)}</span>}
        control={
          <Button
            disabled={state.phase === 'downloading'}
            busy={state.phase === 'checking' && 'Checking…'}
            onClick={() => void checkNow()}
          >
            Check for updates
          </Button>
        }
      />
      <hr />
      <SettingsRow
        label="Update automatically"
        description="Download new versions in the background. You'll choose when to restart."
        control={
          <Switch
            checked={autoEnabled === true}
            disabled={autoEnabled === null || busy}
            onChange={(enabled) => void setAutoEnabled(enabled)}
          />
        }
      />
    </div>
  )
}
