import { useEffect } from 'react'
import { SettingsRow, Switch } from '../kit/index.ts'
import { useLaunchAtLogin } from '../stores.ts'

const texts = {
  label: 'Launch Tarvio at login',
  description: "Keeps your agents running so messages get through even when you haven't opened the app yet.",
}

export function AutoLaunchToggle() {
  const { enabled, busy, read, set } = useLaunchAtLogin()
  useEffect(() => void read(), [read])
  const control = <Switch checked={enabled === true} disabled={enabled === null || busy} onChange={set} />
  return <SettingsRow label={texts.label} description={texts.description} control={control} />
}
