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
  // Shows the folder that the user loads, and the page that tells about it.
  const install = () => void settle(tarvio.onboarding.openChromeExtensionSetup('download'))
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
        <Button size="large" kind={isConnected ? 'secondary' : 'primary'} onClick={install}>
          {isConnected ? 'Reinstall' : 'Install for Chrome'}
        </Button>
      }
    />
  )
}
