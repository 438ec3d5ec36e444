/*
 * A dialog takes the token of a Telegram bot and, on Connect, starts the daemon, saves the token
 * with it and then starts the connector `telegram:default`. useSetupSteps runs these steps and
 * supplies the busy flag and the error that the token field receives.
 */
import { useState } from 'react'
import { SecretField } from '../../kit/index.ts'
import { startDaemon } from './daemon-status.ts'
import { ConnectButtons, SetupDialog, useSetupSteps } from './setup-dialog.tsx'

export function AddTelegramModal({ onClose }: { onClose: () => void }) {
  const [token, setToken] = useState('')
  const { busy, error, run } = useSetupSteps(onClose)
  const connect = () =>
    run(async () => {
      // Must come first: it throws when the daemon can't be installed, and then no token is saved
      // and no connector started.
      await startDaemon()
      await tarvioDaemon.saveTelegramToken(token)
      await tarvioDaemon.startConnector('telegram:default') // the account's card shows what becomes of it
    })
  return (
    <SetupDialog
      title="Add Telegram bot"
      width={460}
      onClose={busy ? undefined : onClose}
      footer={
        <ConnectButtons busy={busy} disabled={!token.trim()} onCancel={onClose} onConnect={() => void connect()} />
      }
    >
      <ol>
        <li>
          Open Telegram and message <code>@BotFather</code>.
        </li>
        <li>
          Run <code>/newbot</code> and follow the prompts.
        </li>
        <li>Paste the token below.</li>
      </ol>
      <SecretField
        autoFocus
        label="Bot token"
        placeholder="123456789:ABC…"
        value={token}
        error={error}
        onChange={(event) => setToken(event.target.value)}
      />
    </SetupDialog>
  )
}
