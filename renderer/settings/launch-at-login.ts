/** Whether the operating system opens Tarvio when the user logs in, as this page shows it. */
import { create } from 'zustand'
import type { UpdatesBridge } from '../../window-bridge/updates-bridge.ts'

type LaunchAtLogin = {
  /** Null until it was asked. */
  enabled: boolean | null
  busy: boolean
  /** Not every system can do it; that shows only when it is tried. */
  isImpossible: boolean
  read(): Promise<void>
  set(enabled: boolean): Promise<void>
  /** For the wizard, which recommends it. */
  turnOn(): Promise<void>
}

export function createLaunchAtLogin(bridge: UpdatesBridge['autoLaunch']) {
  return create<LaunchAtLogin>((set, get) => ({
    enabled: null,
    busy: false,
    isImpossible: false,
    async read() {
      set({ enabled: await bridge.get() })
    },
    async set(enabled) {
      if (get().busy) return
      set({ enabled, busy: true })
      const answer = await bridge.set(enabled)
      const isOn = answer.ok ? answer.enabled : !enabled
      set({ enabled: isOn, busy: false, isImpossible: enabled && !isOn })
    },
    async turnOn() {
      await get().read()
      if (!get().enabled) await get().set(true)
    },
  }))
}
