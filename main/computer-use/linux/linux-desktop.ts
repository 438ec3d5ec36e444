/** The desktop of X11. One connection serves all questions; it is opened by the first, and anew after it was lost. */
import { spawn } from 'node:child_process'
import type { DisplayGeometry, WindowInfo } from '../desktop/desktop.ts'
import type { DesktopSystem, DesktopSystemDependencies } from '../desktop/desktop-system.ts'
import type { DesktopApp } from './desktop-entries.ts'
import type { X11Connection } from './x11-connection.ts'
import type { X11Window, X11Windows } from './x11-windows.ts'

/** An office suite takes so long at its first start. */
const WINDOW_TIMEOUT_MS = 20_000
/** For one that has ended, such as after it has shown the file in a window that was there. */
const LATE_WINDOW_MS = 5_000
const WINDOW_QUALITY = 75
const MAX_LISTED_APPS = 40

type Dependencies = Pick<DesktopSystemDependencies, 'daemon' | 'environment'>
type Ground = { x11: X11Connection; windows: X11Windows }

export class LinuxDesktop implements DesktopSystem {
  readonly #dependencies: Dependencies
  readonly #icons = new Map<string, string>()
  /** By the name of its program. The user's own minimised windows stay so. */
  readonly #hidden = new Map<string, number[]>()
  /** By name: asked for again, they would start a second time. */
  readonly #launches = new Map<string, Promise<void>>()
  #ground: Promise<Ground> | null = null
  #displays: DisplayGeometry[] = []

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async open(): Promise<void> {
    await this.#connect()
  }

  close(): void {
    this.#ground?.then(({ x11 }) => x11.close()).catch(() => {})
    this.#ground = null
  }

  listDisplays(): DisplayGeometry[] {
    return this.#displays
  }

  async listWindows(): Promise<WindowInfo[]> {
    const { x11 } = await this.#connect()
    return Promise.all(
      (await this.#listApplications()).map(
        async ({ id, pid, className, title, isOnScreen, isModal, isOwn, bounds }) => ({
          id,
          ownerName: className || title,
          ownerPID: isOwn ? process.pid : pid,
          title,
          layer: 0,
          isOnScreen,
          isModal,
          bounds,
          iconBase64: await this.#readIcon(x11, id, className),
        }),
      ),
    )
  }

  async isOwnWindowInFront(): Promise<boolean> {
    const { windows } = await this.#connect()
    const [active, all] = await Promise.all([windows.getActive(), windows.list()])
    return all.some(({ id, isOwn }) => isOwn && id === active)
  }

  async captureWindow(windowId: number, width: number): Promise<string> {
    const command = { action: 'screenshot_window', windowId, width, quality: WINDOW_QUALITY } as const
    const { ok, data, error } = await this.#dependencies.daemon.sendCommand(command)
    if (!ok || !data) throw new Error(error || 'The window could not be pictured.')
    return `data:image/jpeg;base64,${data}`
  }

  async bringToFront(pid: number, wanted?: { id: number }): Promise<void> {
    const { windows } = await this.#connect()
    const ofProgram = (await this.#listApplications()).filter((one) => (one.isOwn ? process.pid : one.pid) === pid)
    const window = ofProgram.find(({ id }) => id === wanted?.id) ?? ofProgram[0]
    if (!window) throw new Error('It has no window.')
    await windows.activate(window.id)
  }

  async activateApp(name: string): Promise<void> {
    const { windows } = await this.#connect()
    const all = await this.#listApplications()
    const open = findWindow(all, name)
    if (open) return windows.activate(open.id)
    const { findDesktopApp, listDesktopApps } = await import('./desktop-entries.ts')
    const app = findDesktopApp(await listDesktopApps(this.#dependencies.environment), name)
    if (!app) throw new Error(`There is no application called "${name}".`)
    const known = findWindow(all, app.windowClass)
    if (known) return windows.activate(known.id)
    const launch = this.#launches.get(app.name) ?? this.#launch(app).finally(() => this.#launches.delete(app.name))
    this.#launches.set(app.name, launch)
    await launch
  }

  async openApp(name: string): Promise<void> {
    await this.activateApp(name)
  }

  /** The app itself only works for the others. */
  async getFrontmostApp(): Promise<string> {
    const front = (await this.#listApplications()).find(({ isOwn, isOnScreen }) => !isOwn && isOnScreen)
    return front?.className ?? ''
  }

  async listRunningApps(): Promise<string[]> {
    const names = (await this.#listApplications()).map(({ className, title }) => className || title)
    return [...new Set(names)].filter(Boolean)
  }

  async listInstalledApps(): Promise<string[]> {
    try {
      const { listDesktopApps } = await import('./desktop-entries.ts')
      return (await listDesktopApps(this.#dependencies.environment)).slice(0, MAX_LISTED_APPS).map(({ name }) => name)
    } catch {
      return []
    }
  }

  /** Their windows are minimised. When the app ends before it shows them again, however it ends, the X server does. */
  async hideOtherApps(targetApp: string): Promise<string[]> {
    const { x11, windows } = await this.#connect()
    const all = await this.#listApplications()
    const target = findWindow(all, targetApp)?.className ?? targetApp
    const others = all.filter(
      ({ className, isMinimised, isOnScreen, isOwn }) =>
        className !== target && className && !isMinimised && isOnScreen && !isOwn,
    )
    for (const { id, className } of others) {
      this.#hidden.set(className, [...(this.#hidden.get(className) ?? []), id])
      x11.client.ChangeSaveSet(true, id)
      await windows.minimise(id)
    }
    return [...new Set(others.map(({ className }) => className))]
  }

  async restoreHiddenApps(names: string[]): Promise<void> {
    const { x11, windows } = await this.#connect()
    const active = await windows.getActive()
    for (const name of names) {
      for (const id of this.#hidden.get(name) ?? []) {
        x11.client.MapWindow(id)
        x11.client.ChangeSaveSet(false, id)
      }
      this.#hidden.delete(name)
    }
    if (active) await windows.activate(active)
  }

  async takeInputTurn(signal?: AbortSignal): Promise<() => void> {
    const { takeInputTurn } = await import('./input-turn.ts')
    return takeInputTurn(this.#dependencies.environment['DISPLAY'] ?? '', signal)
  }

  async pasteText(text: string): Promise<boolean> {
    const { ok, data, error } = await this.#dependencies.daemon.sendCommand({ action: 'paste', text })
    if (!ok) throw new Error(error || 'The text could not be pasted.')
    return data === 'pasted'
  }

  #connect(): Promise<Ground> {
    if (this.#ground) return this.#ground
    const opening = this.#open()
    const forget = () => {
      if (this.#ground === opening) this.#ground = null
    }
    opening.then(({ x11 }) => x11.onEnd(forget), forget)
    this.#ground = opening
    return opening
  }

  async #open(): Promise<Ground> {
    // Only few need them, and they take a while to load.
    const [{ connectToX11 }, { X11Windows }, { onDisplayChange, readDisplays }] = await Promise.all([
      import('./x11-connection.ts'),
      import('./x11-windows.ts'),
      import('./displays.ts'),
    ])
    const x11 = await connectToX11(this.#dependencies.environment)
    const read = async () => {
      this.#displays = await readDisplays(x11)
    }
    await onDisplayChange(x11, () => read().catch(() => {}))
    await read()
    return { x11, windows: new X11Windows(x11) }
  }

  async #listApplications(): Promise<X11Window[]> {
    return (await this.#connect()).windows.listOfApplications()
  }

  /** Answers once it has a window. */
  async #launch(app: DesktopApp): Promise<void> {
    const { environment } = this.#dependencies
    const before = new Set((await this.#listApplications()).map(({ id }) => id))
    const [command, ...args] = app.command as [string, ...string[]]
    const child = spawn(command, args, { env: environment, cwd: environment['HOME'], detached: true, stdio: 'ignore' })
    let failure: Error | undefined
    let endedAt = Infinity
    child.once('error', (error) => {
      failure = error
    })
    child.once('exit', (code) => {
      if (code) failure = new Error(`${app.name} ended with code ${code}.`)
      endedAt = performance.now()
    })
    child.unref()
    const { waitUntil } = await import('./x11-windows.ts')
    let isShown = false
    await waitUntil(async () => {
      if (failure) throw failure
      isShown = (await this.#listApplications()).some(({ id }) => !before.has(id))
      return isShown || performance.now() > endedAt + LATE_WINDOW_MS
    }, WINDOW_TIMEOUT_MS)
    if (!isShown && endedAt === Infinity) throw new Error(`${app.name} was started, but shows no window yet.`)
  }

  async #readIcon(x11: X11Connection, window: number, className: string): Promise<string | null> {
    const known = this.#icons.get(className)
    if (known) return known
    const { readWindowIcon } = await import('./window-icon.ts')
    const icon = await readWindowIcon(x11, window)
    if (icon) this.#icons.set(className, icon)
    return icon
  }
}

function findWindow(windows: X11Window[], name: string): X11Window | undefined {
  const wanted = name.trim().toLowerCase()
  const fits = ({ className }: X11Window) => className.toLowerCase()
  return (
    windows.find((window) => fits(window) === wanted) ??
    windows.find((window) => wanted !== '' && fits(window).includes(wanted))
  )
}
