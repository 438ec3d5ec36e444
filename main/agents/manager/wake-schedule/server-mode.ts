/** Keeps a Mac awake while it is plugged in, so that the app and the messaging daemon can be reached. */
import type { Result } from '../../../../window-bridge/result.ts'
import type { ServerModeStatus } from '../../../../window-bridge/server-mode.ts'
import { isBoolean, isNumber, isRecord } from '../../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../../files/json-record-file.ts'
import { type AcPowerSettings, isOnAcPower, type RunTool, readPmsetCustom, setAcPmset } from './power-settings.ts'

/**
 * Both the values that are set and the measure for keepsAwake. To pmset, 0 minutes means never.
 */
const AWAKE: AcPowerSettings = { sleep: 0, disksleep: 0, womp: 1, powernap: 1 }
/**
 * What switching off falls back to when no usable earlier settings are stored.
 */
const USUAL: AcPowerSettings = { sleep: 10, disksleep: 10, womp: 0, powernap: 0 }
const NO_MAC = { ok: false, error: 'This setting is macOS-only.' } as const

type Dependencies = {
  /** `server-mode.json` of the account. */
  file: Pick<JsonRecordFile, 'read' | 'update'>
  platform: NodeJS.Platform
  runTool: RunTool
  now: () => number
  log: (message: string) => void
}

/**
 * The file holds what the user chose and the settings from before, while pmset holds what is
 * really in force. The status needs both to agree; switching on or off changes the system first
 * and the file only after that has worked.
 */
export class ServerMode {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async getServerModeStatus(): Promise<ServerModeStatus> {
    const { file, platform, runTool } = this.#dependencies
    const { enabled, enabledAt } = file.read()
    const isMac = platform === 'darwin'
    // On other systems no tool is started, and the null makes the mode show as off whatever the
    // file says.
    const [onAcPower, current] = isMac
      ? await Promise.all([isOnAcPower(runTool), readPmsetCustom(runTool)])
      : [false, null]
    const pmsetMatchesEnabled = keepsAwake(current)
    return {
      // The user may have changed the system's settings by hand.
      enabled: isBoolean(enabled) && enabled && pmsetMatchesEnabled,
      onAcPower,
      pmsetMatchesEnabled,
      enabledAt: isNumber(enabledAt) ? enabledAt : null,
    }
  }

  async enableServerMode(): Promise<Result> {
    const { file, platform, runTool, now, log } = this.#dependencies
    if (platform !== 'darwin') return NO_MAC
    // Checked before anything that asks for a password, so a refusal on battery costs the user no
    // prompt.
    if (!(await isOnAcPower(runTool))) {
      return {
        ok: false,
        error: 'Plug into power first. Battery sleep settings are left alone to protect battery life.',
      }
    }
    // Has to be read before the change, since afterwards it would show the values of AWAKE. It may
    // be null; then null is stored, and switching off uses USUAL.
    const current = await readPmsetCustom(runTool)
    if (!(await setAcPmset(runTool, AWAKE))) {
      return { ok: false, error: 'Admin auth was declined or failed. This setting was not turned on.' }
    }
    // Another account may have switched it on before: its values are not those to go back to.
    const saved = keepsAwake(current) ? {} : { savedAcPmset: current }
    // When the Mac was already kept awake, savedAcPmset is not among the changes, so earlier
    // values in the file survive a second switching on.
    file.update({ enabled: true, enabledAt: now(), ...saved })
    log('[server-mode] Enabled — Mac will not sleep on AC, daemon stays reachable 24/7')
    return { ok: true }
  }

  async disableServerMode(): Promise<Result> {
    const { file, platform, runTool, log } = this.#dependencies
    if (platform !== 'darwin') return NO_MAC
    const { savedAcPmset } = file.read()
    // The stored values come from a file and are checked before they go into a command.
    if (!(await setAcPmset(runTool, isAcPowerSettings(savedAcPmset) ? savedAcPmset : USUAL))) {
      return { ok: false, error: 'Admin auth was declined or failed. This setting is still on.' }
    }
    // The saved settings are used up here. Switching off again without a new start therefore sets
    // USUAL.
    file.update({ enabled: false, enabledAt: null, savedAcPmset: null })
    log('[server-mode] Disabled — restored previous AC sleep settings')
    return { ok: true }
  }
}

/**
 * All four values must match exactly: sleep 0 with disksleep 10 is not enough. Settings that could
 * not be read count as not awake.
 */
function keepsAwake(settings: AcPowerSettings | null): boolean {
  return (
    settings !== null && Object.entries(AWAKE).every(([key, value]) => settings[key as keyof AcPowerSettings] === value)
  )
}

/**
 * One missing, non-numeric or negative value rejects the whole set, so saved and usual values are
 * never mixed.
 */
function isAcPowerSettings(value: unknown): value is AcPowerSettings {
  return isRecord(value) && Object.keys(AWAKE).every((key) => isNumber(value[key]) && value[key] >= 0)
}
