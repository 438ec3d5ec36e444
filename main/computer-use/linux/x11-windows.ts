/** The windows on a desktop of X11, as its window manager tells them. */
import { setTimeout as wait } from 'node:timers/promises'
import { WINDOW_CLASS } from '../../../desktop/linux/url-scheme.ts'
import type { Rectangle } from '../desktop/desktop.ts'
import type { X11Connection } from './x11-connection.ts'

/** By which the window manager knows that a person asked, not a program that wants to be seen. */
const ASKED_BY_USER = 2
const ICONIC_STATE = 3
const LOCAL_PROCESS = 2
const ACTIVATION_TIMEOUT_MS = 1_000
const CHECK_INTERVAL_MS = 20
const VIEWABLE = 2
const ALL_WORKSPACES = 0xffffffff
const OTHER_KINDS = ['DESKTOP', 'DOCK', 'MENU', 'SPLASH', 'NOTIFICATION', 'TOOLTIP', 'POPUP_MENU', 'DROPDOWN_MENU']

export type X11Window = {
  id: number
  /** 0 when it doesn't tell. */
  pid: number
  /** The name of its program, such as Mousepad. */
  className: string
  title: string
  bounds: Rectangle
  /** False for panels, the desktop itself and the like. */
  isOfApplication: boolean
  isMinimised: boolean
  isOnScreen: boolean
  isModal: boolean
  isOwn: boolean
}

/** Around the `content` stands what the window manager adds; menus have no frame, and are both. */
export type OwnFrame = { id: number; content: number; bounds: Rectangle }

export class X11Windows {
  readonly #x11: X11Connection

  constructor(x11: X11Connection) {
    this.#x11 = x11
  }

  /** From front to back. */
  async list(): Promise<X11Window[]> {
    const { root } = this.#x11
    const [managed, workspace, otherKinds] = await Promise.all([
      this.#x11.numbers(root, '_NET_CLIENT_LIST_STACKING'),
      this.#x11.numbers(root, '_NET_CURRENT_DESKTOP'),
      Promise.all(OTHER_KINDS.map((kind) => this.#x11.atom(`_NET_WM_WINDOW_TYPE_${kind}`))),
    ])
    const ids = managed.length ? managed : await this.#listVisible()
    const windows = await Promise.all(ids.map((id) => this.#describe(id, workspace[0], otherKinds)))
    return windows.filter((window) => window !== null).reverse()
  }

  /** Also from front to back. The one that has the keyboard counts as the front one, whatever floats above it. */
  async listOfApplications(): Promise<X11Window[]> {
    const [active, all] = await Promise.all([this.getActive(), this.list()])
    const rank = ({ id, isOnScreen }: X11Window) => (!isOnScreen ? 2 : id === active ? 0 : 1)
    return all.filter(({ isOfApplication }) => isOfApplication).toSorted((one, other) => rank(one) - rank(other))
  }

  /** The window of an application at that point of the screen; null where a menu or anything else lies over it. */
  async findAt(x: number, y: number): Promise<X11Window | null> {
    const { client, root } = this.#x11
    const { child } = await this.#x11.ask<{ child: number }>((answer) =>
      client.TranslateCoordinates(root, root, x, y, answer),
    )
    const windows = await this.listOfApplications()
    const frames = await Promise.all(windows.map(({ id }) => this.#findFrame(id)))
    return windows[frames.indexOf(child)] ?? null
  }

  /** The window in front that has the focus; null when none has. */
  async getActive(): Promise<number | null> {
    return (await this.#x11.numbers(this.#x11.root, '_NET_ACTIVE_WINDOW'))[0] || null
  }

  /** Answers once it is in front, so that the next key goes there, or has failed to come. */
  async activate(id: number): Promise<void> {
    const { client, root } = this.#x11
    const [type, known] = await Promise.all([
      this.#x11.atom('_NET_ACTIVE_WINDOW'),
      this.#x11.numbers(root, '_NET_SUPPORTED'),
    ])
    if (known.includes(type)) {
      await this.#showWorkspaceOf(id)
      client.SendClientMessage(root, id, type, 32, [ASKED_BY_USER, 0, 0, 0, 0])
    } else {
      client.MapWindow(id)
      client.RaiseWindow(id)
      client.SetInputFocus(id, 1)
      return this.#x11.settle()
    }
    await waitUntil(async () => (await this.getActive()) === id, ACTIVATION_TIMEOUT_MS)
  }

  /** Some window managers only mark a window of another workspace instead of going there. */
  async #showWorkspaceOf(id: number): Promise<void> {
    const { client, root } = this.#x11
    const readShown = async () => (await this.#x11.numbers(root, '_NET_CURRENT_DESKTOP'))[0]
    const [[wanted], shown, type] = await Promise.all([
      this.#x11.numbers(id, '_NET_WM_DESKTOP'),
      readShown(),
      this.#x11.atom('_NET_CURRENT_DESKTOP'),
    ])
    if (wanted === undefined || shown === undefined || [shown, ALL_WORKSPACES].includes(wanted)) return
    client.SendClientMessage(root, root, type, 32, [wanted, 0, 0, 0, 0])
    await waitUntil(async () => (await readShown()) === wanted, ACTIVATION_TIMEOUT_MS)
  }

  async minimise(id: number): Promise<void> {
    const type = await this.#x11.atom('WM_CHANGE_STATE')
    this.#x11.client.SendClientMessage(this.#x11.root, id, type, 32, [ICONIC_STATE, 0, 0, 0, 0])
    await this.#x11.settle()
  }

  /** Where menus, tooltips and the like are shown. */
  async listPopups(): Promise<Rectangle[]> {
    const { client, root } = this.#x11
    const { children } = await this.#x11.ask<{ children: number[] }>((answer) => client.QueryTree(root, answer))
    const places = await Promise.all(children.map((id) => this.findVisiblePlace(id)))
    return places.filter((place) => place !== null)
  }

  /** The outermost windows of the app that are shown, menus too. */
  async listOwnFrames(): Promise<OwnFrame[]> {
    const { client, root } = this.#x11
    const [{ children }, managed] = await Promise.all([
      this.#x11.ask<{ children: number[] }>((answer) => client.QueryTree(root, answer)),
      this.#x11.numbers(root, '_NET_CLIENT_LIST'),
    ])
    const candidates = [...new Set([...managed, ...children])]
    const frames = await Promise.all(
      candidates.map(async (content): Promise<OwnFrame | null> => {
        if ((await this.readClassName(content)) !== WINDOW_CLASS) return null
        const id = await this.#findFrame(content)
        const bounds = id && (await this.findVisiblePlace(id))
        return id && bounds ? { id, content, bounds } : null
      }),
    )
    return frames.filter((frame) => frame !== null)
  }

  /** Where the next key goes: the window in front that isn't the app's own, as the models see it. */
  async leaveOwnWindow(): Promise<void> {
    const active = await this.getActive()
    if (active === null || (await this.readClassName(active)) !== WINDOW_CLASS) return
    const next = (await this.list()).find(({ isOwn, isOnScreen, isOfApplication }) => {
      return !isOwn && isOnScreen && isOfApplication
    })
    if (!next) throw new Error('No other program has a window in which this could be typed.')
    await this.activate(next.id)
  }

  /** The window manager's own window around it, or the window itself; null when it is gone. */
  async #findFrame(id: number): Promise<number | null> {
    const { client, root } = this.#x11
    try {
      let window = id
      for (;;) {
        const { parent } = await this.#x11.ask<{ parent: number }>((answer) => client.QueryTree(window, answer))
        if (parent === root || !parent) return window
        window = parent
      }
    } catch {
      return null
    }
  }

  /** null when nothing of it is shown. */
  async findVisiblePlace(id: number): Promise<Rectangle | null> {
    const { client } = this.#x11
    try {
      const [{ mapState, klass }, place] = await Promise.all([
        this.#x11.ask<{ mapState: number; klass: number }>((answer) => client.GetWindowAttributes(id, answer)),
        this.#findPlace(id),
      ])
      return mapState === VIEWABLE && klass === 1 ? place : null
    } catch {
      return null
    }
  }

  async #findPlace(id: number): Promise<Rectangle> {
    const { client, root } = this.#x11
    const [{ width, height }, { destX, destY }] = await Promise.all([
      this.#x11.ask<{ width: number; height: number }>((answer) => client.GetGeometry(id, answer)),
      this.#x11.ask<{ destX: number; destY: number }>((answer) => client.TranslateCoordinates(id, root, 0, 0, answer)),
    ])
    return { x: destX, y: destY, width, height }
  }

  /** Where no window manager tells which windows there are. */
  async #listVisible(): Promise<number[]> {
    const { client, root } = this.#x11
    const { children } = await this.#x11.ask<{ children: number[] }>((answer) => client.QueryTree(root, answer))
    const isShown = await Promise.all(
      children.map(async (id) => (await this.readClassName(id)) !== '' && (await this.findVisiblePlace(id)) !== null),
    )
    return children.filter((_, index) => isShown[index])
  }

  async #describe(id: number, workspace: number | undefined, otherKinds: number[]): Promise<X11Window | null> {
    const x11 = this.#x11
    try {
      const [bounds, className, name, oldName, pid, kinds, states, [itsWorkspace], hidden, modal] = await Promise.all([
        this.#findPlace(id),
        this.readClassName(id),
        x11.property(id, '_NET_WM_NAME'),
        x11.property(id, 'WM_NAME'),
        this.findPid(id),
        x11.numbers(id, '_NET_WM_WINDOW_TYPE'),
        x11.numbers(id, '_NET_WM_STATE'),
        x11.numbers(id, '_NET_WM_DESKTOP'),
        x11.atom('_NET_WM_STATE_HIDDEN'),
        x11.atom('_NET_WM_STATE_MODAL'),
      ])
      const isMinimised = states.includes(hidden)
      return {
        id,
        pid,
        className,
        title: name.length ? name.toString('utf8') : oldName.toString('latin1'),
        bounds,
        isOfApplication: !kinds.some((kind) => otherKinds.includes(kind)),
        isMinimised,
        isOnScreen: !isMinimised && [undefined, workspace, ALL_WORKSPACES].includes(itsWorkspace),
        isModal: states.includes(modal),
        isOwn: className === WINDOW_CLASS,
      }
    } catch {
      return null // it was closed meanwhile
    }
  }

  /** What the window itself tells is a number of its own world where the program runs in one, as those of Flatpak do. */
  async findPid(id: number): Promise<number> {
    try {
      const { QueryClientIds } = await this.#x11.extension('res')
      const [found] = await this.#x11.ask<{ value: number[] }[]>((answer) =>
        QueryClientIds([{ client: id, mask: LOCAL_PROCESS }], answer),
      )
      if (found?.value[0]) return found.value[0]
    } catch {
      // an old X server doesn't know
    }
    return (await this.#x11.numbers(id, '_NET_WM_PID'))[0] ?? 0
  }

  /** Empty when it has none. */
  async readClassName(id: number): Promise<string> {
    const [instance = '', name] = (await this.#x11.property(id, 'WM_CLASS')).toString('latin1').split('\0')
    return name || instance
  }
}

/** Or until it has taken too long. */
export async function waitUntil(check: () => Promise<boolean>, timeoutMs: number): Promise<void> {
  const end = performance.now() + timeoutMs
  while (!(await check()) && performance.now() < end) await wait(CHECK_INTERVAL_MS)
}
