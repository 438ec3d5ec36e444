/**
 * What macOS lets the app do: whether it is granted, and how the user grants it. Other systems ask for none of it, so there
 * everything is granted.
 */
import { join } from 'node:path'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type {
  Permission,
  PermissionKind,
  PermissionSettingsReply,
  PermissionState,
} from '../../../window-bridge/onboarding.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'

type Grant = Permission['state']

const PRIVACY_SETTINGS_URLS = {
  accessibility: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
  'screen-recording': 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture',
  automation: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Automation',
}

const AUTOMATION_PROBE = ['tell application "System Events" to count every process']
const AUTOMATION_PROBE_INTERVAL_MS = 3_000
const AUTOMATION_TIMEOUT_MS = { asking: 15_000, silent: 5_000 }

type Dependencies = {
  system: SystemHost
  programs: LocalPrograms
  platform: NodeJS.Platform
  captureScreenshot: () => Promise<unknown>
  /** Stores a machine token that came before there was a profile to keep it in. */
  flushDeferredMachineToken: (reason: string) => unknown
  deviceFolder: () => string
  now: () => number
  log: (message: string) => void
}

export class DevicePermissions {
  readonly #dependencies: Dependencies
  /** Probing makes macOS ask the user, so it begins only when the user has pressed the button. */
  #mayProbeAutomation = false
  #automation: Grant = 'unknown'
  #automationProbedAt = Number.NEGATIVE_INFINITY
  #automationProbe: Promise<Grant> | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async probePermissionState(): Promise<PermissionState> {
    const updatedAt = this.#dependencies.now()
    const automation = await this.probeAutomationPermission({ prompt: false })
    // Not every host can read the first two. A step that waited for them there could never be finished.
    const entry = <Kind extends PermissionKind>(kind: Kind, state: Grant) => ({
      kind,
      state,
      required: state !== 'unknown',
      updatedAt,
    })
    return {
      accessibility: entry('accessibility', this.#accessibility()),
      screenRecording: entry('screen-recording', this.#screenRecording()),
      automation: { kind: 'automation', state: automation, required: true, updatedAt },
      secureStorage: { kind: 'secure-storage', state: 'granted', required: false, updatedAt },
      updatedAt,
    }
  }

  /** Lets macOS ask the user; where it does not ask, opens the settings in which the user can grant it. */
  async openPrivacySettingsPane(kind: PermissionKind): Promise<PermissionSettingsReply> {
    try {
      if (kind === 'secure-storage') await this.grantSecureStorage()
      else if ((await this.#askFor(kind)) !== 'granted') {
        await this.#dependencies.system.openAddress(PRIVACY_SETTINGS_URLS[kind])
      }
      return { ok: true, kind }
    } catch (error) {
      return { ok: false, kind, error: errorMessage(error) }
    }
  }

  async grantSecureStorage(): Promise<void> {
    const { deviceFolder, now, flushDeferredMachineToken } = this.#dependencies
    const record = { version: 1, grantedAt: now() }
    writeFileAtomically(join(deviceFolder(), 'onboarding-secure-storage.json'), JSON.stringify(record, null, 2))
    await flushDeferredMachineToken('local token cache ready')
  }

  /** Without `prompt` a recent answer is good enough. */
  async probeAutomationPermission({ prompt }: { prompt: boolean }): Promise<Grant> {
    if (!this.#onMac) return 'granted'
    if (prompt) this.#mayProbeAutomation = true
    if (!this.#mayProbeAutomation) return this.#automation

    const time = this.#dependencies.now()
    if (!prompt && time - this.#automationProbedAt < AUTOMATION_PROBE_INTERVAL_MS) return this.#automation
    if (!this.#automationProbe) {
      this.#automationProbedAt = time
      this.#automationProbe = this.#probeAutomation(AUTOMATION_TIMEOUT_MS[prompt ? 'asking' : 'silent'])
    }
    return this.#automationProbe
  }

  get #onMac() {
    return this.#dependencies.platform === 'darwin'
  }

  async #probeAutomation(timeoutMs: number): Promise<Grant> {
    const answer = await this.#dependencies.programs.runAppleScript(AUTOMATION_PROBE, timeoutMs)
    if (answer.ok) this.#automation = 'granted'
    else this.#automation = answer.reason === 'not-started' ? 'unknown' : 'missing'
    this.#automationProbe = null
    return this.#automation
  }

  #askFor(kind: keyof typeof PRIVACY_SETTINGS_URLS): Grant | Promise<Grant> {
    if (!this.#onMac) return 'granted'
    switch (kind) {
      case 'accessibility':
        return this.#dependencies.system.accessibilityTrusted(true) ? 'granted' : 'missing'
      case 'screen-recording':
        return this.#triggerScreenRecordingPrompt()
      case 'automation':
        return this.probeAutomationPermission({ prompt: true })
    }
  }

  #accessibility(): Grant {
    if (!this.#onMac) return 'granted'
    const trusted = this.#ask(() => this.#dependencies.system.accessibilityTrusted(false))
    return trusted === null ? 'unknown' : trusted ? 'granted' : 'missing'
  }

  #screenRecording(): Grant {
    if (!this.#onMac) return 'granted'
    switch (this.#ask(() => this.#dependencies.system.screenCaptureAccess())) {
      case 'granted':
        return 'granted'
      case 'denied':
      case 'restricted':
      case 'not-determined':
        return 'missing'
      default:
        return 'unknown'
    }
  }

  /** macOS shows its question when an app first tries to see the screen, so the app tries. */
  async #triggerScreenRecordingPrompt(): Promise<Grant> {
    const { system, captureScreenshot, log } = this.#dependencies
    if (this.#screenRecording() === 'granted') return 'granted'
    try {
      if ((await system.countCapturableScreens()) > 0) return 'granted'
    } catch (error) {
      log(`no capturable screens: ${errorMessage(error)}`)
    }
    try {
      await captureScreenshot()
      return 'granted'
    } catch (error) {
      log(`screen recording permission trigger failed: ${errorMessage(error)}`)
    }
    return this.#screenRecording()
  }

  #ask<Answer>(question: () => Answer): Answer | null {
    try {
      return question()
    } catch (error) {
      this.#dependencies.log(`a permission cannot be read: ${errorMessage(error)}`)
      return null
    }
  }
}
