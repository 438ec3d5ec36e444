/** What the service between a model and the desktop costs: clicks, pictures and elements, each beside a bare connection. */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createUserDesktop } from '../main/computer-use/desktop/user-desktop.ts'
import { ElementReader } from '../main/computer-use/elements/element-reader.ts'
import { AccessibilityBus, type ElementAddress } from '../main/computer-use/linux/accessibility-bus.ts'
import { connectToX11 } from '../main/computer-use/linux/x11-connection.ts'
import { setUpTestDesktop } from '../scripts/setup.ts'
import { FakeDesktopShell } from '../test/fakes/desktop-shell.ts'
import { startLinuxDesktop } from '../test/fakes/linux-desktop.ts'
import { type Figure, timeInTurns } from './figure.ts'

const CLICKS = 100
const PICTURES = 20
const READINGS = 50
const MIN_ELEMENTS = 5
/**
 * Waited in the bare click between moving and pressing, and also the interval for polling the
 * editor below.
 */
const SETTLE_MS = 50
const [BUTTON_PRESS, BUTTON_RELEASE, MOTION] = [4, 5, 6]
const [WIDTH, HEIGHT] = [1920, 1080]

export async function measure(): Promise<Figure[]> {
  // No figures elsewhere: the test desktop, the X11 connection and the accessibility bus used here
  // belong to Linux.
  if (process.platform !== 'linux') return []
  setUpTestDesktop()
  const linux = await startLinuxDesktop({ size: `${WIDTH}x${HEIGHT}` })
  const { environment } = linux
  const scripts = join(import.meta.dirname, '../main/computer-use/linux')
  // Runs a helper straight from its TypeScript source with the Node of this process. The desktop
  // and the element reader both start their helpers through it.
  const launch = async (name: string) => ({ command: process.execPath, args: [join(scripts, `${name}.ts`)], env: {} })
  const desktop = createUserDesktop({
    shell: new FakeDesktopShell(),
    helpers: { launch },
    programs: { run: unused, runAppleScript: unused },
    recordDaemonPid() {},
    environment,
    platform: 'linux',
    log() {},
  })
  const reader = new ElementReader({ launch: () => launch('accessibility-reader'), environment, log() {} })
  const x11 = await connectToX11(environment)
  const bus = new AccessibilityBus()
  try {
    const { FakeInput } = await x11.extension('xtest')
    // The pointer goes to another place than with clickAt below, so when the two take turns it has
    // a real way to go each time. The last line waits for the X server, as requests that were
    // merely sent would cost almost nothing.
    const clickBare = async () => {
      FakeInput(MOTION, 0, 0, 0, 600, 400)
      await wait(SETTLE_MS)
      FakeInput(BUTTON_PRESS, 1, 0, 0, 0, 0)
      FakeInput(BUTTON_RELEASE, 1, 0, 0, 0, 0)
      await x11.settle()
    }
    // Format 2 is ZPixmap and the mask selects all planes, so the server sends the full pixels of
    // the root window. They are neither converted nor compressed here, which makes this the least
    // a picture can cost.
    const readBare = () =>
      x11.ask((answer) => x11.client.GetImage(2, x11.root, 0, 0, WIDTH, HEIGHT, 0xffffffff, answer))
    await desktop.screen.captureScreenshot() // starts the daemon
    const [click, bareClick] = await timeInTurns(CLICKS, () => desktop.input.clickAt(500, 300), clickBare)
    const [picture, barePicture] = await timeInTurns(PICTURES, () => desktop.screen.captureScreenshot(), readBare)

    linux.run('mousepad')
    // The editor takes a while to start and to offer its elements. Reading sooner would time a
    // nearly empty tree.
    while ((await reader.readAccessibilityTree()).nodeCount < MIN_ELEMENTS) await wait(SETTLE_MS)
    await bus.open(environment['DBUS_SESSION_BUS_ADDRESS'])
    const [editor] = await bus.listPrograms()
    // Goes down the tree one request at a time: the role of an element, its children, then the
    // states of each child. Children that aren't showing are skipped with all that is below them,
    // so hidden menus don't add to the yardstick.
    const walkBare = async (element: ElementAddress) => {
      await bus.readRole(element)
      for (const child of await bus.listChildren(element)) {
        if ((await bus.readStates(child)).has('showing')) await walkBare(child)
      }
    }
    const read = () => reader.readAccessibilityTree()
    const [elements, bareElements] = await timeInTurns(READINGS, read, () => walkBare(editor!))
    const place = `with ${SETTLE_MS} ms for the pointer to settle`
    return [
      {
        figure: `a click of a model, ${place}`,
        measured: click!,
        yardstick: 'the same on a bare connection',
        yardstickMeasured: bareClick!,
      },
      {
        figure: `a picture of ${WIDTH} × ${HEIGHT} for a model`,
        measured: picture!,
        yardstick: 'reading the pixels on a bare connection',
        yardstickMeasured: barePicture!,
      },
      {
        figure: 'the elements of an editor for a model, with names, places and values',
        measured: elements!,
        yardstick: 'their roles alone on a bare connection',
        yardstickMeasured: bareElements!,
      },
    ]
  } finally {
    // Runs after a failure too, possibly before the bus was opened. The desktop that all four work
    // on is stopped last, so that none of them loses its connection while closing.
    desktop.close()
    reader.close()
    bus.close()
    x11.close()
    await linux.stop()
  }
}

/**
 * Fills the places that need a function on other platforms. It throws, so a call on Linux would
 * end the benchmark instead of passing unnoticed.
 */
function unused(): never {
  throw new Error('Only macOS needs it.')
}
