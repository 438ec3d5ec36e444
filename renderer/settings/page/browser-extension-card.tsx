import { useEffect, useState } from 'react'
import { settle } from '../../../window-bridge/result.ts'
import { Button, ConnectionCard, icons, StatusDot } from '../../kit/index.ts'

const CHECK_INTERVAL_MS = 4_000

/** Whether the user's own browser takes part. */
export function BrowserExtensionCard() {
  const [isConnected, setConnected] = useState(false)
  useEffect(() => {
    const check = async () => {
      const status = await settle(tarvio.getChromeExtensionStatus())
      if (status.ok) setConnected(status.value.connected)
    }
    void check()
    const timer = setInterval(check, CHECK_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [])
  const [hint, setHint] = useState<string | null>(null)
  /** Shows the folder in which the extension lies: no store has it so far. */
  const install = async () => {
    const answer = await tarvio.onboarding.openChromeExtensionSetup('download')
    setHint(
      answer.ok
        ? `In Chrome, open chrome://extensions, enable Developer Mode, press "Load unpacked" and choose the folder ${answer.status?.bundlePath}`
        : answer.error,
    )
  }
  return (
    <ConnectionCard
      logo={<icons.browserWindow size={22} />}
      title="Tarvio Browser"
      state={
        <span role="status">
          <StatusDot state={isConnected ? 'complete' : 'idle'} /> {isConnected ? 'Connected' : 'Not connected'}
        </span>
      }
      caption={isConnected && 'Tarvio can see your open tabs and run things in Chrome on your behalf.'}
      action={
        <Button size="large" kind={isConnected ? 'secondary' : 'primary'} onClick={() => void install()}>
          {isConnected ? 'Reinstall' : 'Install for Chrome'}
        </Button>
      }
    >
      {!isConnected && hint}
    </ConnectionCard>
  )
}
