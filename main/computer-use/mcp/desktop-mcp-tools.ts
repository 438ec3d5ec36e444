/** Operates the user's desktop for a coding CLI, and shows it what has become of each action. */
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import { numberOf, plainTextOf, splitKeys } from '../actions/action-arguments.ts'
import type {
  ClickType,
  DesktopApps,
  DesktopInput,
  DesktopScreen,
  DisplayGeometry,
  ScrollDirection,
} from '../desktop/desktop.ts'
import { getPostActionDelay } from '../desktop/post-action-delays.ts'
import { describePictureSize } from '../desktop/target-display.ts'

/**
 * Time between asking for the app and taking the picture that goes with the answer.
 */
const OPENING_MS = 500
/** Longer texts go over the clipboard. */
const MAX_TYPED_LENGTH = 5
/**
 * Counts characters of the text quoted back in the answer; the whole text is still typed.
 */
const TEXT_SHOWN = 50
/**
 * Stands in when the call gives no usable amount.
 */
const SCROLL_LINES = 3

type Arguments = Record<string, unknown>
type Content = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: 'image/jpeg' }
/**
 * isError is either true or absent, never false, so a success carries no such key.
 */
export type DesktopToolResult = { content: Content[]; isError?: true }

type Dependencies = {
  input: DesktopInput
  apps: DesktopApps
  screen: DesktopScreen
  extractAccessibilityTree: (appName: string) => Promise<string>
  log: (message: string) => void
}

/** Is answered as an error without a picture. */
class Refusal extends Error {}

/**
 * Queues the calls and gives each one a ToolCall of its own. What calls share is the tail of the
 * queue and the dependencies; the input is bound to the signal of the single call.
 */
export class DesktopMcpTools {
  readonly #dependencies: Dependencies
  /**
   * Tail of the queue. A rejected promise here would make `then` skip the calls behind it, which
   * is why ToolCall.run turns what a tool throws into a result.
   */
  #last: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Never fails. One after the other: there is one pointer and one clipboard. The signal fires when the call is taken back. */
  handleCuaToolCall(name: string, args: Arguments, signal: AbortSignal): Promise<DesktopToolResult> {
    // Bound when the call arrives, not when its turn comes, so the signal is already tied to the
    // input while the call waits.
    const input = this.#dependencies.input.until(signal)
    const call = this.#last.then(() => new ToolCall({ ...this.#dependencies, input }).run(name, args, signal))
    this.#last = call
    return call
  }
}

/**
 * Carries out a single call. Tools that change something go through #change, which compares two
 * pictures; those that only need to show the screen use #withShot; the rest answer with text
 * alone.
 */
class ToolCall {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async run(name: string, args: Arguments, signal: AbortSignal): Promise<DesktopToolResult> {
    // The tools are arrow functions held in fields, so they keep `this` when taken out of this
    // table and called on their own. Methods would lose it.
    const tools: Record<string, (args: Arguments) => Promise<DesktopToolResult>> = {
      cua_screenshot: this.#takeScreenshot,
      cua_list_displays: this.#listDisplays,
      cua_select_display: this.#selectDisplay,
      cua_accessibility_tree: this.#readTree,
      cua_click: this.#click,
      cua_type: this.#type,
      cua_key_press: this.#pressKeys,
      cua_scroll: this.#scroll,
      cua_drag: this.#drag,
      cua_cursor_position: this.#tellCursor,
      cua_open_app: this.#openApp,
      cua_list_windows: this.#listWindows,
    }
    try {
      // Checked when the turn has come: a call taken back while it waited ends here as an error,
      // before any tool runs. Being inside the try, it still yields a result instead of a
      // rejection.
      signal.throwIfAborted()
      // A plain lookup would also find inherited names such as "toString"; hasOwn lets only the
      // names listed above through.
      const run = Object.hasOwn(tools, name) ? tools[name] : undefined
      if (!run) throw new Refusal(`Unknown tool: ${name}`)
      // The await matters: without it a rejection of the tool would pass by the catch below.
      return await run(args)
    } catch (error) {
      const message = errorMessage(error)
      // A refusal goes back word for word and isn't logged. Other errors are logged and get
      // "Error: " in front.
      if (error instanceof Refusal) return { ...say(message), isError: true }
      this.#dependencies.log(`Tool ${name} error: ${message}`)
      return { ...say(`Error: ${message}`), isError: true }
    }
  }

  /**
   * A given display_id holds for this picture only. With display 2 pinned and "3" passed, 3 is
   * selected, the picture is taken, and 2 is selected again.
   */
  readonly #takeScreenshot = async ({ display_id: id }: Arguments) => {
    const { screen } = this.#dependencies
    const isOther = isText(id) && id !== '' && id !== 'auto'
    await screen.open()
    // Has to be read before the selection below, which would otherwise be taken for the earlier
    // pin.
    const pinned = screen.getTargetDisplayOverrideId()
    if (isOther && !screen.selectTargetDisplay(id)) throw unknownDisplay(id)
    try {
      return await this.#withShot('Screenshot captured.')
    } finally {
      // Runs even if the picture failed, so later calls don't stay on the display of this one.
      // Without an earlier pin, the override is cleared instead.
      if (isOther && pinned !== null) screen.selectTargetDisplay(pinned)
      else if (isOther) screen.clearTargetDisplayOverride()
    }
  }

  readonly #listDisplays = async () => {
    const { screen } = this.#dependencies
    await screen.open()
    // The number in brackets is only the place in the list; the id after it is what the other
    // tools take.
    const lines = screen.listDisplays().map((display, at) => `[${at}] ${describeDisplay(display, '  ')}`)
    const pinned = screen.getTargetDisplayOverrideId() ?? "auto (Tarvio's display)"
    return say(['Available displays:', ...lines, `Currently pinned: ${pinned}`].join('\n'))
  }

  readonly #selectDisplay = async (args: Arguments) => {
    const { screen } = this.#dependencies
    const id = textOf(args.display_id).trim()
    if (!id) throw new Refusal('Missing display_id. Pass an id from cua_list_displays() or "auto".')
    await screen.open()
    const display = screen.selectTargetDisplay(id)
    // Answered before the check for a missing display, so what the selection returned doesn't
    // matter for "auto".
    if (id === 'auto') return say("Display targeting cleared — back to default (Tarvio's display).")
    if (!display) throw unknownDisplay(id)
    return say(`Pinned to display ${describeDisplay(display, ' ')}.`)
  }

  readonly #readTree = async ({ app_name: name }: Arguments) => {
    // A missing, empty or non-text name reads the app in front.
    const tree = await this.#dependencies.extractAccessibilityTree(textOf(name) || 'frontmost')
    return say(tree || 'No accessibility data available.')
  }

  readonly #tellCursor = async () => {
    const { x, y } = await this.#dependencies.input.getCursorPosition()
    return say(`Cursor at (${x}, ${y})`)
  }

  readonly #listWindows = async () => {
    const { apps } = this.#dependencies
    const [front, running] = await Promise.all([apps.getFrontmostApp(), apps.listRunningApps()])
    return say(`Frontmost: ${front}\nRunning apps: ${running.join(', ')}`)
  }

  readonly #openApp = async (args: Arguments) => {
    const name = textOf(args.app_name)
    if (!name) throw new Refusal('Missing app_name')
    await this.#dependencies.apps.openApp(name)
    await wait(OPENING_MS)
    return this.#withShot(`Opened ${name}.`)
  }

  readonly #click = async (args: Arguments) => {
    const { input } = this.#dependencies
    const [x, y] = readNumbers(args, 'x', 'y') as [number, number]
    const type = (textOf(args.click_type) || 'single') as ClickType
    // Taken off the input without being bound, so the one that is chosen must be run with
    // `call(input, ...)` to keep its `this`.
    const clicks: Record<ClickType, DesktopInput['clickAt']> = {
      single: input.clickAt,
      double: input.doubleClickAt,
      right: input.rightClickAt,
      triple: input.tripleClickAt,
      middle: input.middleClickAt,
    }
    // Refused before a picture is taken or the pointer moves.
    if (!Object.hasOwn(clicks, type)) throw new Refusal(`Unknown click_type: ${type}`)
    // The call counts from the corner of the target display, the input from that of the whole
    // desktop. The answer and the log keep the numbers of the call, which the model knows.
    const point = await this.#locate(x, y)
    // Only "double" has a delay of its own; right, triple and middle share that of a single click.
    const delay = getPostActionDelay(type === 'double' ? 'double_click' : 'click')
    const work = () => clicks[type].call(input, point.x, point.y)
    // An unchanged display makes a click an error, yet the picture still comes along so that the
    // model can look again. Key presses and drags only mention it, as they may rightly change
    // nothing visible.
    return this.#change(`click(${x},${y}) ${type}`, work, delay, (hasChanged, ms) =>
      hasChanged
        ? { text: `Clicked (${x}, ${y}) ${type} — UI changed. (${ms}ms)` }
        : {
            text: `Click at (${x}, ${y}) didn't register — UI did not change. Element may have moved or the click missed. Try a different position or take a screenshot to re-assess.`,
            isError: true,
          },
    )
  }

  /** The log doesn't get the text: it may be a password. */
  readonly #type = async (args: Arguments) => {
    const { input } = this.#dependencies
    const text = textOf(args.text)
    if (!text) throw new Refusal('Missing text')
    // "hello" with its 5 characters is typed key by key, "hello!" with 6 takes the fast way.
    const work = () => (text.length > MAX_TYPED_LENGTH ? input.typeTextFast(text) : input.typeText(text))
    const shown = `"${text.slice(0, TEXT_SHOWN)}"${text.length > TEXT_SHOWN ? '...' : ''}`
    return this.#change(`type(${text.length} characters)`, work, getPostActionDelay('type'), (hasChanged, ms) => ({
      text: `Typed ${shown} — ${hasChanged ? 'text appeared' : 'WARNING: no visible change'}. (${ms}ms)`,
      isError: !hasChanged,
    }))
  }

  readonly #pressKeys = async (args: Arguments) => {
    const { input } = this.#dependencies
    // Wrapping and flattening lets a lone string pass as well as an array; empty entries drop out.
    const written = [args.keys].flat().map(plainTextOf).filter(Boolean)
    // The length check keeps "+" itself a key. Split parts join the others in one list, so
    // ["cmd+c"] and ["cmd", "c"] both end as a combo of two keys.
    const keys = written.flatMap((key) => (key.length > 1 && key.includes('+') ? splitKeys(key) : key)) // "cmd+c"
    const [key] = keys
    if (!key) throw new Refusal('Missing keys')
    const isCombo = keys.length > 1
    const work = () => (isCombo ? input.keyCombo(keys) : input.keyPress(key))
    const shown = keys.join('+')
    const delay = getPostActionDelay(isCombo ? 'key_combo' : 'press_key')
    return this.#change(`key_press(${shown})`, work, delay, (hasChanged, ms) => ({
      text: `Pressed ${shown} — ${hasChanged ? 'UI changed' : 'no visible change'}. (${ms}ms)`,
    }))
  }

  /**
   * Takes no picture beforehand, so unlike a click or drag it can't say whether anything moved.
   */
  readonly #scroll = async (args: Arguments) => {
    const start = Date.now()
    const [x, y] = readNumbers(args, 'x', 'y') as [number, number]
    const direction = (textOf(args.direction) || 'down') as ScrollDirection
    const amount = isNumber(args.amount) ? args.amount : SCROLL_LINES
    const point = await this.#locate(x, y)
    await this.#dependencies.input.scroll(point.x, point.y, direction, amount)
    await wait(getPostActionDelay('scroll'))
    // Passed as a function because #withShot calls it after the picture is taken; the time told
    // thus includes the picture.
    return this.#withShot(() => `Scrolled ${direction} ${amount} lines at (${x}, ${y}). (${Date.now() - start}ms)`)
  }

  readonly #drag = async (args: Arguments) => {
    const [x, y, toX, toY] = readNumbers(args, 'from_x', 'from_y', 'to_x', 'to_y') as [number, number, number, number]
    // Both ends are converted before #change takes its first picture, so a failure here leaves the
    // desktop as it was.
    const from = await this.#locate(x, y)
    const to = await this.#locate(toX, toY)
    const work = () => this.#dependencies.input.drag(from.x, from.y, to.x, to.y)
    const path = `(${x},${y}) → (${toX},${toY})`
    return this.#change(`drag${path}`, work, getPostActionDelay('drag'), (hasChanged, ms) => ({
      text: `Dragged ${path} — ${hasChanged ? 'UI changed' : 'no visible change'}. (${ms}ms)`,
    }))
  }

  /** Compares the whole display before and after: a text appears where the keyboard is, not the pointer. */
  async #change(
    name: string,
    work: () => Promise<void>,
    delay: number,
    describe: (hasChanged: boolean, ms: number) => { text: string; isError?: boolean },
  ): Promise<DesktopToolResult> {
    const start = Date.now()
    // Must precede the work, as it is what the later picture is held against. It also counts
    // towards the time reported.
    const before = await this.#takeShot()
    // If the work throws, there is no second picture: the error goes up to run, which answers with
    // text alone.
    await work()
    await wait(delay)
    const shot = await this.#takeShot()
    // Compares the picture data and the size line exactly. Something unrelated, such as a clock
    // moving on, therefore counts as a change too.
    const hasChanged = !isDeepStrictEqual(before, shot)
    const ms = Date.now() - start
    this.#dependencies.log(`${name} — ${hasChanged ? 'UI changed' : 'NO CHANGE'} (${ms}ms)`)
    const { text, isError } = describe(hasChanged, ms)
    // Only the later picture is returned. A false or undefined isError adds no key at all.
    return { content: [{ type: 'text', text }, ...shot], ...(isError && { isError: true }) }
  }

  async #withShot(text: string | (() => string)): Promise<DesktopToolResult> {
    const shot = await this.#takeShot()
    return { content: [{ type: 'text', text: isText(text) ? text : text() }, ...shot] }
  }

  async #takeShot(): Promise<Content[]> {
    const { screen } = this.#dependencies
    const display = await screen.getTargetDisplay()
    const url = await screen.captureScreenshot()
    // Only what follows the comma of the data URL is passed on: "data:image/jpeg;base64,AAAA"
    // becomes "AAAA". Without a comma indexOf gives -1, and the slice from 0 keeps everything.
    return [
      { type: 'image', data: url.slice(url.indexOf(',') + 1), mimeType: 'image/jpeg' },
      { type: 'text', text: describePictureSize(display) },
    ]
  }

  #locate(x: number, y: number) {
    return this.#dependencies.screen.localToAbsolutePoint(x, y)
  }
}

function say(text: string): DesktopToolResult {
  return { content: [{ type: 'text', text }] }
}

function describeDisplay({ id, originX, originY, width, height }: DisplayGeometry, gap: string): string {
  return [`id=${id ?? 'unknown'}`, `origin=(${originX},${originY})`, `size=${width}x${height}`].join(gap)
}

function unknownDisplay(id: string): Refusal {
  return new Refusal(`Unknown display_id "${id}". Call cua_list_displays() to see valid ids.`)
}

/**
 * Unusable values come back as null and are dropped, so a shorter list means that at least one was
 * missing or wrong. Zero is kept, being a valid coordinate; a check for truthiness would lose it.
 */
function readNumbers(args: Arguments, ...names: string[]): number[] {
  const numbers = names.map((name) => numberOf(args[name])).filter((number) => number !== null)
  if (numbers.length < names.length) throw new Refusal('Invalid coordinates')
  return numbers
}

/**
 * Turns everything that isn't text into an empty string, so callers can use `||` for a default or
 * refuse with a single check.
 */
function textOf(value: unknown): string {
  return isText(value) ? value : ''
}
