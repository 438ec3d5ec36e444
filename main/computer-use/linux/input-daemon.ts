/** Moves the pointer, types and takes pictures on a desktop of X11. Reads commands from its input until that ends. */
import { ByteLines } from '../../byte-lines.ts'
import type { InputDaemonCommand, InputDaemonReply } from '../desktop/input-command.ts'
import { readDisplays } from './displays.ts'
import { Keyboard } from './keyboard.ts'
import { Pictures } from './pictures.ts'
import { Pointer } from './pointer.ts'
import { connectToX11 } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

const MAX_COORDINATE = 32_767

async function openDesktop() {
  const x11 = await connectToX11()
  x11.onEnd(() => process.exit(1))
  const windows = new X11Windows(x11)
  const [keyboard, pointer] = await Promise.all([Keyboard.open(x11), Pointer.open(x11, windows)])
  return { x11, keyboard, pointer, pictures: new Pictures(x11, windows) }
}

type Desktop = Awaited<ReturnType<typeof openDesktop>>

async function carryOut(desktop: Desktop, command: InputDaemonCommand): Promise<string | undefined> {
  const { x11, keyboard, pointer, pictures } = desktop
  switch (command.action) {
    case 'click':
      return void (await pointer.click(pointOf(command.x, command.y), command.clickType))
    case 'type':
      return void (await keyboard.type(command.text))
    case 'key_press':
      return void (await keyboard.pressTogether(command.keys))
    case 'scroll':
      return void (await pointer.scroll(pointOf(command.x, command.y), command.direction, command.amount))
    case 'drag':
      return void (await pointer.drag(pointOf(command.x, command.y), pointOf(command.toX, command.toY)))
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
    default:
      throw new Error('The input daemon does not know this command.')
  }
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
    const data = await carryOut(await desktop, JSON.parse(line))
    return { ok: true, ...(data !== undefined && { data }) }
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) }
  }
}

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
  const opened = await desktop.catch(() => null)
  await opened?.keyboard.returnKeys().catch(() => {})
  process.exit()
}
process.stdin.on('end', end)
process.once('SIGTERM', end)
