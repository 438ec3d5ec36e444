/*
 * Joins what the user needs to keep control while a model works on the desktop: stopping it,
 * keeping the computer awake, checking permissions and limiting it to allowed applications.
 * Running work is known by its AbortController, either registered in a set or held as the current
 * one of the Escape monitor, and a stop aborts both kinds. The monitor runs while either is left,
 * so each path that lets go of one checks the other first. Permissions and the desktop are asked
 * about anew at each call, and close() ends everything when the app quits.
 */
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { DesktopSystem } from '../desktop/desktop-system.ts'
import { type HelperPrograms, OTHER_SYSTEM } from '../helper-programs.ts'
import { isAllowedApp, needsAllowedApp } from './app-allowlist.ts'
import type { AutomationSafety } from './automation-safety.ts'
import { EscapeMonitor } from './escape-monitor.ts'
import { SleepGuard } from './sleep-guard.ts'

/** macOS may be asking the user meanwhile. */
const PERMISSION_TIMEOUT_MS = 120_000

type Dependencies = {
  desktop: Pick<DesktopSystem, 'open' | 'getFrontmostApp'>
  system: Pick<SystemHost, 'countCapturableScreens'>
  programs: Pick<LocalPrograms, 'runAppleScript'>
  helpers: Pick<HelperPrograms, 'launch'>
  environment: NodeJS.ProcessEnv
  platform: NodeJS.Platform
  log: (message: string) => void
}

export class DesktopSafety implements AutomationSafety {
  readonly #dependencies: Dependencies
  /**
   * Holds an object for each registration rather than the controller itself, so a controller
   * registered twice stays active until both have been taken off.
   */
  readonly #active = new Set<{ controller: AbortController }>()
  readonly #escape: EscapeMonitor
  readonly #sleepGuard: SleepGuard
  /**
   * Set from startEscapeMonitor to stopEscapeMonitor, and needs no registration to be stopped. A
   * second start replaces it, and the earlier controller is then reached only if it is registered
   * too.
   */
  #current: AbortController | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#escape = new EscapeMonitor({ ...dependencies, onEscape: () => this.#stopForEscape() })
    this.#sleepGuard = new SleepGuard(dependencies.platform)
  }

  registerActiveAutomation(controller: AbortController, label: string): () => void {
    const entry = { controller }
    this.#active.add(entry)
    this.#dependencies.log(`[safety] Registered active automation: ${label} (${this.#active.size} total)`)
    // Not awaited: the work may begin before it is known whether Escape can be heard.
    void this.#escape.start()
    return () => {
      this.#active.delete(entry)
      // The current session may still need Escape though nothing is registered any more.
      if (this.#active.size === 0 && !this.#current) this.#escape.stop()
    }
  }

  startEscapeMonitor(controller: AbortController): Promise<boolean> {
    this.#current = controller
    return this.#escape.start()
  }

  stopEscapeMonitor(): void {
    this.#current = null
    const count = this.#active.size
    // Registered work keeps the monitor running. The last one to leave stops it, since #current is
    // already null by then.
    if (count === 0) this.#escape.stop()
    else this.#dependencies.log(`[safety] stopEscapeMonitor deferred — ${count} automation(s) still active`)
  }

  stopAllAutomation(reason: string): number {
    // A controller can be registered more than once and be the current one as well; the set makes
    // it count once.
    const controllers = new Set([...this.#active].map(({ controller }) => controller))
    if (this.#current) controllers.add(this.#current)
    // Aborted controllers stay registered until their owner takes them off, so they are filtered
    // out here, and a second stop answers 0.
    const running = [...controllers].filter(({ signal }) => !signal.aborted)
    for (const controller of running) controller.abort(reason)
    if (running.length) {
      this.#dependencies.log(`[safety] stopAllAutomation: aborted ${running.length} automation(s) — ${reason}`)
    }
    return running.length
  }

  notifyExpectedEscape(): void {
    this.#escape.expectEscape()
  }

  startSleepGuard(): void {
    this.#sleepGuard.start()
  }

  stopSleepGuard(): void {
    this.#sleepGuard.stop()
  }

  async hasScreenRecordingPermission(): Promise<boolean> {
    const { system, platform } = this.#dependencies
    // Other platforms have no such permission to ask for, so being able to open the desktop
    // answers the question.
    if (platform !== 'darwin') return (await this.findMissingDesktop()) === null
    // A count that fails is taken as a missing permission, not thrown.
    return system.countCapturableScreens().then(
      (count) => count > 0,
      () => false,
    )
  }

  async hasAccessibilityPermission(): Promise<boolean> {
    const { programs, platform } = this.#dependencies
    if (platform !== 'darwin') return (await this.findMissingDesktop()) === null
    // Reads a single name and changes nothing. Whether the script ran is the answer; its output is
    // not used.
    const script = ['tell application "System Events" to get name of first process']
    return (await programs.runAppleScript(script, PERMISSION_TIMEOUT_MS)).ok
  }

  async findMissingDesktop(): Promise<string | null> {
    const { desktop, platform } = this.#dependencies
    if (platform !== 'linux' && platform !== 'darwin') return OTHER_SYSTEM
    try {
      // Opening is the test itself, and the message of its error is given as the reason.
      await desktop.open()
      return null
    } catch (error) {
      return errorMessage(error)
    }
  }

  async checkAppAllowlist(
    allowedApps: string[] | undefined,
    toolName: string,
    frontmostApp?: string,
    targetApp?: string,
  ): Promise<{ allowed: boolean; app?: string; reason?: string }> {
    if (!needsAllowedApp(allowedApps, toolName)) return { allowed: true }
    const { desktop, log } = this.#dependencies
    // The target of the action comes before the application in front, and the desktop is asked
    // only when the caller gave neither. An empty name counts as not given.
    const app = targetApp || frontmostApp || (await desktop.getFrontmostApp().catch(() => undefined))
    if (!app) return { allowed: true }
    if (isAllowedApp(allowedApps, app)) return { allowed: true, app }
    const names = allowedApps.join(', ')
    log(`[safety] BLOCKED: "${toolName}" on app "${app}" (not in allowlist: ${names})`)
    // The reason names the application and the whole list, so that whoever reads it can tell what
    // is open to them.
    const reason = `Action blocked: "${app}" is not in the allowed apps list. Allowed: ${names}`
    return { allowed: false, app, reason }
  }

  close(): void {
    // The work is aborted before the monitor and the sleep guard that serve it are stopped.
    this.stopAllAutomation('The app is quitting')
    this.#escape.stop()
    this.#sleepGuard.stop()
  }

  #stopForEscape(): void {
    // Answers 0 when nothing was running, which is logged as well, so the log shows each Escape
    // that was heard.
    const count = this.stopAllAutomation('User pressed escape')
    const outcome = count ? `aborted ${count} automation(s)` : 'no active automation'
    this.#dependencies.log(`[safety] User pressed Escape (CGEventTap) — ${outcome}`)
  }
}
