/*
 * Switches opening at login on at the first start and lets it be read and changed afterwards. The
 * setting itself lives in the system; a marker file in the user data folder records only that the
 * default was applied.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

export type LaunchAtLoginDependencies = {
  system: Pick<SystemHost, 'openAtLogin' | 'setOpenAtLogin'>
  userDataFolder: string
  now: () => number
}

export class LaunchAtLogin {
  readonly #dependencies: LaunchAtLoginDependencies

  constructor(dependencies: LaunchAtLoginDependencies) {
    this.#dependencies = dependencies
  }

  /** The app opens at login by default. Later starts leave that alone: the user may have switched it off since. */
  configureAutoLaunchOnce(): void {
    const { userDataFolder, now } = this.#dependencies
    const marker = join(userDataFolder, 'auto-launch-configured')
    if (existsSync(marker)) return
    // Done before the marker is written: if the system throws here, no marker is left and the next
    // start tries again.
    this.setLaunchAtLogin(true)
    try {
      // The time is only content; the check above asks whether the file exists.
      writeFileAtomically(marker, String(now()))
    } catch (error) {
      console.error('[auto-launch] failed to write configured flag:', errorMessage(error).slice(0, 200))
    }
  }

  getLaunchAtLogin(): boolean {
    return this.#dependencies.system.openAtLogin()
  }

  setLaunchAtLogin(on: boolean): void {
    this.#dependencies.system.setOpenAtLogin(on)
  }
}
