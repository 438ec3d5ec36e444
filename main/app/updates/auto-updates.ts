/**
 * Keeps the installed app up to date. A check runs at start and every hour; what it finds is downloaded by itself unless
 * the user has switched that off, and installed only when the user asks for it.
 */
import { join } from 'node:path'
import type { SystemHost, UpdateEvent, Updater } from '../../../desktop/desktop-shell.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import { NO_UPDATER } from '../../../window-bridge/updates.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

const CHECK_INTERVAL_MS = 3_600_000
const NOTHING_DOWNLOADED = 'No update has been downloaded yet.'

type Refusal = { ok: false; reason: string }

export type AutoUpdatesDependencies = {
  /** Its updater is looked at only when the updates are set up, since loading it takes time. */
  system: Pick<SystemHost, 'updater'>
  userDataFolder: string
  pushToOverlay: PushToPages
  quit: {
    /** Saves what a quit would save, and lets every window close from then on. */
    prepareQuit(): Promise<void>
    /** The app stays after all: closing the overlay only hides it again. */
    cancelQuit(): void
  }
}

export class AutoUpdates {
  readonly #dependencies: AutoUpdatesDependencies
  readonly #preferenceFile: string
  #updater: Updater | null = null
  #enabled = true
  #downloaded = false
  #installation: 'none' | 'preparing' | 'started' = 'none'
  #installError = ''

  constructor(dependencies: AutoUpdatesDependencies) {
    this.#dependencies = dependencies
    this.#preferenceFile = join(dependencies.userDataFolder, 'auto-update-pref.json')
  }

  setupAutoUpdater(): void {
    this.#enabled = loadAutoUpdatePref(this.#preferenceFile)
    const updater = this.#dependencies.system.updater
    if (!updater) return
    this.#updater = updater
    updater.autoDownload = this.#enabled
    updater.on((event) => this.#forward(event))
    const check = () => void settle(updater.check()) // the error event reports a failure
    check()
    setInterval(() => this.#enabled && check(), CHECK_INTERVAL_MS).unref()
  }

  getAutoUpdateEnabled(): boolean {
    return this.#enabled
  }

  setAutoUpdateEnabled(enabled: boolean): void {
    this.#enabled = enabled
    if (this.#updater) this.#updater.autoDownload = enabled
    try {
      writeFileAtomically(this.#preferenceFile, JSON.stringify({ enabled }))
    } catch (error) {
      console.error('[updater] failed to persist auto-update pref:', beginningOf(error))
    }
  }

  async checkForUpdatesNow(): Promise<{ ok: true; version: string } | Refusal> {
    if (!this.#updater) return { ok: false, reason: NO_UPDATER }
    const check = await settle(this.#updater.check())
    if (!check.ok) return { ok: false, reason: beginningOf(check.error) }
    return check.value ? { ok: true, version: check.value.version } : { ok: false, reason: 'no_result' }
  }

  async installUpdateNow(): Promise<{ ok: true } | Refusal> {
    if (!this.#updater) return { ok: false, reason: NO_UPDATER }
    if (!this.#downloaded) return { ok: false, reason: NOTHING_DOWNLOADED }
    if (this.#installation !== 'none') return { ok: true }
    this.#installation = 'preparing'
    try {
      // Some updaters close the windows before the app quits, so whatever could hold the quit has to be done by then.
      await this.#dependencies.quit.prepareQuit()
      this.#installation = 'started'
      this.#updater.installAndRestart()
    } catch (error) {
      this.#abandonInstallation(error)
    }
    return this.#installation === 'started' ? { ok: true } : { ok: false, reason: this.#installError }
  }

  #abandonInstallation(error: unknown) {
    this.#installation = 'none'
    this.#installError = beginningOf(error)
    this.#dependencies.quit.cancelQuit()
  }

  #forward(event: UpdateEvent) {
    const push = this.#dependencies.pushToOverlay
    switch (event.type) {
      case 'checking':
        return push('update:checking', {})
      case 'not-available':
        return push('update:not-available', {})
      case 'available':
        return push('update:available', { version: event.version, releaseDate: event.releaseDate })
      case 'progress': {
        const { percent, transferred, total, bytesPerSecond } = event
        return push('update:download-progress', { percent: Math.round(percent), transferred, total, bytesPerSecond })
      }
      case 'downloaded':
        this.#downloaded = true
        return push('update:downloaded', { version: event.version })
      case 'error':
        console.error('[updater]', beginningOf(event.error))
        if (this.#installation === 'started') this.#abandonInstallation(event.error)
        return push('update:error', { message: 'Could not check for updates.' })
    }
  }
}

function loadAutoUpdatePref(path: string): boolean {
  const file = readJsonFile(path)
  const enabled = file.ok ? (file.value as { enabled?: unknown } | null)?.enabled : undefined
  return typeof enabled === 'boolean' ? enabled : true
}

function beginningOf(error: unknown): string {
  return errorMessage(error).slice(0, 200)
}
