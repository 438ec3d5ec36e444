/** Moves the pointer, types and takes pictures on a desktop of X11. Reads commands from its input until that ends. */
import { setTimeout as wait } from 'node:timers/promises'
import { ByteLines } from '../../byte-lines.ts'
import { ESCAPE, type InputDaemonCommand, type InputDaemonReply } from '../desktop/input-command.ts'
import { Clipboard } from './clipboard.ts'
import { readDisplays } from './displays.ts'
import { Keyboard } from './keyboard.ts'
import { Pictures } from './pictures.ts'
import { Pointer } from './pointer.ts'
import { WindowPing } from './window-ping.ts'
import { connectToX11 } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

const MAX_FINISHING_MS = 1_000
const MAX_COORDINATE = 32_767
const OTHER_PASTE_KEYS =
  /term|konsole|alacritty|kitty|^foot$|tilix|rxvt|ghostty|guake|yakuake|^st(-.*)?$|emacs|gvim|neovide/i
/**
 * Their first character is typed: a dialog that lists files then shows a field for the path, and a spreadsheet knows that a
 * formula follows. Pasted whole, the one is refused and the other a mere text.
 */
const PATH_OR_FORMULA = /^[/~=].+$/

async function openDesktop() {
  const x11 = await connectToX11()
  x11.onEnd(() => process.exit(1))
  const windows = new X11Windows(x11)
  const [keyboard, pointer, clipboard] = await Promise.all([
    Keyboard.open(x11, windows),
    Pointer.open(x11, windows),
    Clipboard.open(x11),
  ])
  const ping = new WindowPing(x11, windows)
  return { x11, windows, ping, keyboard, pointer, clipboard, pictures: new Pictures(x11, windows) }
}

type Desktop = Awaited<ReturnType<typeof openDesktop>>

async function carryOut(desktop: Desktop, command: InputDaemonCommand): Promise<string | undefined> {
  const { x11, windows, ping, keyboard, pointer, clipboard, pictures } = desktop
  switch (command.action) {
    case 'click':
      return void (await pointer.click(pointOf(command.x, command.y), command.clickType, ended.signal))
    case 'type':
      await windows.leaveOwnWindow()
      await ping.refuseHanging()
      return void (await keyboard.type(command.text, ended.signal))
    case 'paste': {
      await windows.leaveOwnWindow()
      await ping.refuseHanging()
      if (await typesInstead(windows)) return 'not pasted'
      const { text } = command
      const rest = PATH_OR_FORMULA.test(text) ? text.slice(1) : text
      const isBegun = rest !== text
      if (isBegun) await keyboard.type(text.charAt(0), ended.signal)
      const isPasted = await clipboard.paste(rest, async () => {
        ended.signal.throwIfAborted()
        await keyboard.pressTogether(['ctrl', 'v'])
      })
      if (isBegun && !isPasted) await keyboard.type(rest, ended.signal)
      return isBegun || isPasted ? 'pasted' : 'not pasted'
    }
    case 'key_press':
      await windows.leaveOwnWindow()
      if (!command.keys.some((key) => ESCAPE.test(key))) await clipboard.restored // the keys may be for pasting
      return void (await keyboard.pressTogether(command.keys))
    case 'scroll':
      return void (await pointer.scroll(pointOf(command.x, command.y), command.direction, command.amount, ended.signal))
    case 'drag':
      return void (await pointer.drag(pointOf(command.x, command.y), pointOf(command.toX, command.toY), ended.signal))
    case 'cursor_position': {
      const { x, y } = await pointer.find()
      return `${x},${y}`
    }
    case 'screenshot': {
      const displays = await readDisplays(x11)
      const display = displays.find(({ id }) => id === String(command.displayId)) ?? displays[0]!
      const { originX: x, originY: y, width, height } = display
      return (await pictures.take({ x, y, width, height }, command)).toString('base64')
    }
    case 'screenshot_region': {
      const { regionX: x, regionY: y, regionW: width, regionH: height, quality } = command
      return (await pictures.take({ x, y, width, height }, { quality })).toString('base64')
    }
    case 'screenshot_window':
      return (await pictures.takeOfWindow(command.windowId, command)).toString('base64')
    default:
      throw new Error('The input daemon does not know this command.')
  }
}

/** Terminals and some editors take Control+V for something else. */
async function typesInstead(windows: X11Windows): Promise<boolean> {
  const active = await windows.getActive()
  return active !== null && OTHER_PASTE_KEYS.test(await windows.readClassName(active))
}

function pointOf(x: number, y: number) {
  const within = (value: number) => {
    if (!Number.isFinite(value)) throw new Error('This is no place on the screen.')
    return Math.min(Math.max(-MAX_COORDINATE, Math.round(value)), MAX_COORDINATE)
  }
  return { x: within(x), y: within(y) }
}

async function reply(desktop: Promise<Desktop>, line: string): Promise<InputDaemonReply> {
  try {
    ended.signal.throwIfAborted()
    const data = await carryOut(await desktop, JSON.parse(line))
    return { ok: true, ...(data !== undefined && { data }) }
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) }
  }
}

const ended = new AbortController()
const desktop = openDesktop()
desktop.catch(() => {}) // each reply tells it
const lines = new ByteLines()
let answered: Promise<void> = Promise.resolve()
process.stdin.on('data', (bytes: Buffer) => {
  for (const line of lines.add(bytes)) {
    answered = answered.then(async () => void process.stdout.write(`${JSON.stringify(await reply(desktop, line))}\n`))
  }
})

async function end() {
  if (ended.signal.aborted) return
  ended.abort()
  await Promise.race([answered, wait(MAX_FINISHING_MS)]) // a button or key that it holds down would stay so
  const opened = await desktop.catch(() => null)
  await Promise.allSettled([opened?.keyboard.returnKeys(), opened?.clipboard.close()])
  process.exit()
}
process.stdin.on('end', end)
process.stdout.on('error', () => {}) // when the app was killed there is still to be put back what was lent
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, end) // both come when the app was killed
