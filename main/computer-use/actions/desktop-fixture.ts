/** A desktop that only notes what is done with it. */
import { BrowserSession } from '../browser/browser-session.ts'
import type { DisplayGeometry, WindowInfo } from '../desktop/desktop.ts'
import type { AxBridgeReply, ElementNode } from '../desktop/elements.ts'
import type { ActionDependencies } from './action-run.ts'
import type { CuaActionContext } from './cua-action.ts'
import { TieredExecutor } from './tiered-executor.ts'

/**
 * Owns the default window and is the appPid that act passes on, so by default the program that the
 * model saw is also the one in front.
 */
export const APP_PID = 7
/**
 * With its origin at 0,0, points of the display and of the whole desktop are the same. A test of
 * the shift needs a display with another origin.
 */
const MAIN_DISPLAY: DisplayGeometry = { id: '1', originX: 0, originY: 0, width: 1_920, height: 1_080 }

export type FakeDesktop = {
  displays: DisplayGeometry[]
  windows: WindowInfo[]
  isOwnWindowInFront: boolean
  /** By the name of the command, such as "click"; what is missing fails, an error is thrown. */
  bridge: Record<string, AxBridgeReply | Error> | null
}

/**
 * Missing bounds count as 0. The title joins owner and id: createWindow(1, 'Editor', 7) is called
 * "Editor 1".
 */
export function createWindow(id: number, ownerName: string, ownerPID: number, bounds = [0, 0, 800, 600]): WindowInfo {
  const [x = 0, y = 0, width = 0, height = 0] = bounds
  const frame = { x, y, width, height }
  return {
    id,
    ownerName,
    ownerPID,
    title: `${ownerName} ${id}`,
    iconBase64: null,
    layer: 0,
    isOnScreen: true,
    bounds: frame,
  }
}

/**
 * Settings replace whole fields and are not merged into them. The fakes read the returned desktop
 * at each call, so a test may change it between two calls of act.
 */
export function createFakeDesktop(settings: Partial<FakeDesktop> = {}) {
  const desktop: FakeDesktop = {
    displays: [MAIN_DISPLAY],
    windows: [createWindow(1, 'Editor', APP_PID)],
    isOwnWindowInFront: false,
    bridge: null,
    ...settings,
  }
  // One list for input, bridge, windows and safety, so a test can check the order of steps across
  // all of them.
  const done: string[] = []
  const logged: string[] = []

  /** Every method of it that does something notes its call. */
  const noting = (prefix: string, answer: (name: string, args: unknown[]) => unknown, signal?: AbortSignal) =>
    new Proxy(
      {},
      {
        // Any name yields a method, so new commands need no change here. That holds for "then"
        // too: awaiting the proxy itself would never settle.
        get: (_, name: string) => {
          // Gives a second proxy bound to the signal, which still notes into the same list.
          if (name === 'until') return (bound: AbortSignal) => noting(prefix, answer, bound)
          if (name === 'isAvailable') return () => desktop.bridge !== null
          return async (...args: unknown[]) => {
            // Comes before the noting, so a call after the abort rejects and leaves no trace in
            // the list.
            signal?.throwIfAborted()
            // Arguments are noted as JSON, so strings keep their quotes: a bridge click on "a" for
            // process 7 becomes 'ax click "a" 7'. Mere questions, whose names begin with "get",
            // are left out.
            if (!name.startsWith('get'))
              done.push([`${prefix}${name}`, ...args.map((arg) => JSON.stringify(arg))].join(' '))
            return answer(name, args)
          }
        },
      },
    )
  const target = () => desktop.displays[0]!
  const dependencies = {
    input: noting('', () => ({ x: 3, y: 4 })),
    bridge: noting('ax ', (name) => {
      // Looked up at the time of the call, which has been noted by then, so a command that fails
      // or throws still shows in the list.
      const reply = desktop.bridge?.[name] ?? { success: false, reason: 'unsupported' }
      if (reply instanceof Error) throw reply
      return reply
    }),
    screen: {
      listDisplays: () => desktop.displays,
      getTargetDisplay: async () => target(),
      selectTargetDisplay: (id: string) => desktop.displays.find((display) => display.id === id) ?? null,
      clearTargetDisplayOverride: () => void done.push('unpin'),
      captureScreenshot: async () => 'data:screen',
      // The box ends up in the picture, such as "data:10,20,30,40", so a test can read off which
      // region was captured.
      captureRegion: async (...box: number[]) => `data:${box}`,
      captureRegionHash: async () => '',
      async localToAbsolutePoint(x: number, y: number) {
        return { x: x + target().originX, y: y + target().originY, display: target() }
      },
    },
    windows: {
      listOpenWindows: async () => desktop.windows,
      async listVisibleWindows() {
        // The order of the windows is front to back: the first one on screen is the active one.
        const visibleWindows = desktop.windows.filter(({ isOnScreen }) => isOnScreen)
        return { activeWindow: visibleWindows[0] ?? null, visibleWindows }
      },
      isOwnWindowInFront: async () => desktop.isOwnWindowInFront,
      focusProcessByPid: async (pid: number) => void done.push(`raise ${pid}`),
      async activateWindowOwner({ pid, ownerName }: { pid?: number; ownerName: string }) {
        done.push(`activate ${pid ?? ownerName}`)
        // Moves the windows of that process to the front. The sort is stable, so the others keep
        // their order, and it makes a new array, so the one a test passed in stays as it was.
        desktop.windows = desktop.windows.toSorted((one, other) => +(other.ownerPID === pid) - +(one.ownerPID === pid))
        return true
      },
    },
    safety: {
      notifyExpectedEscape: () => void done.push('expect escape'),
      // The list of allowed apps is ignored: a drag and the target app "Bank" are refused, the
      // rest passes.
      checkAppAllowlist: async (_: string[], toolName: string, _front?: string, targetApp?: string) =>
        toolName === 'drag' || targetApp === 'Bank' ? { allowed: false, reason: 'blocked' } : { allowed: true },
    },
    browser: new BrowserSession({ findBrowserExecutable: () => null, log: () => {} }),
    extractBrowserDom: async () => null,
    log: (_: string, message: string) => void logged.push(message),
  } as unknown as ActionDependencies
  const executor = new TieredExecutor(dependencies)

  return {
    desktop,
    done,
    logged,
    dependencies,
    /** The message has no times. */
    async act(name: string, args: Record<string, unknown> = {}, context: Partial<CuaActionContext> = {}) {
      const { signal = new AbortController().signal, tree = null, numberedElements = new Map(), ...others } = context
      const result = await executor.executeTieredAction(
        { id: 'call', name, args },
        { appPid: APP_PID, allowedApps: undefined, signal, tree, numberedElements, ...others },
      )
      // Takes out times, which differ from run to run: "Clicked (12ms)" becomes "Clicked", and ",
      // 12ms)" becomes ")".
      return { ...result, message: result.message.replace(/\s?\(\d+ms\)|, \d+ms(?=\))/g, '') }
    },
  }
}

export function node(
  id: string,
  role: string,
  name = '',
  bbox?: ElementNode['bbox'],
  children: ElementNode[] = [],
): ElementNode {
  // Without a box the key is absent rather than undefined, which counts in strict comparisons.
  return { id, role, name, ...(bbox && { bbox }), children }
}
