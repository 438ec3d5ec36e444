/** What the service between a model and the desktop costs: clicks and pictures, each beside the same on a bare connection. */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { createUserDesktop } from '../main/computer-use/desktop/user-desktop.ts'
import { connectToX11 } from '../main/computer-use/linux/x11-connection.ts'
import { setUpTestDesktop } from '../scripts/setup.ts'
import { FakeDesktopShell } from '../test/fakes/desktop-shell.ts'
import { startLinuxDesktop } from '../test/fakes/linux-desktop.ts'
import { type Figure, timeInTurns } from './figure.ts'

const CLICKS = 100
const PICTURES = 20
const SETTLE_MS = 50
const [BUTTON_PRESS, BUTTON_RELEASE, MOTION] = [4, 5, 6]
const [WIDTH, HEIGHT] = [1920, 1080]

export async function measure(): Promise<Figure[]> {
  if (process.platform !== 'linux') return []
  setUpTestDesktop()
  const linux = await startLinuxDesktop({ size: `${WIDTH}x${HEIGHT}` })
  const { environment } = linux
  const scripts = join(import.meta.dirname, '../main/computer-use/linux')
  const desktop = createUserDesktop({
    shell: new FakeDesktopShell(),
    helpers: { launch: async (name) => ({ command: process.execPath, args: [join(scripts, `${name}.ts`)], env: {} }) },
    programs: { run: unused, runAppleScript: unused },
    recordDaemonPid() {},
    environment,
    platform: 'linux',
    log() {},
  })
  const x11 = await connectToX11(environment)
  try {
    const { FakeInput } = await x11.extension('xtest')
    const clickBare = async () => {
      FakeInput(MOTION, 0, 0, 0, 600, 400)
      await wait(SETTLE_MS)
      FakeInput(BUTTON_PRESS, 1, 0, 0, 0, 0)
      FakeInput(BUTTON_RELEASE, 1, 0, 0, 0, 0)
      await x11.settle()
    }
    const readBare = () =>
      x11.ask((answer) => x11.client.GetImage(2, x11.root, 0, 0, WIDTH, HEIGHT, 0xffffffff, answer))
    await desktop.screen.captureScreenshot() // starts the daemon
    const [click, bareClick] = await timeInTurns(CLICKS, () => desktop.input.clickAt(500, 300), clickBare)
    const [picture, barePicture] = await timeInTurns(PICTURES, () => desktop.screen.captureScreenshot(), readBare)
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
    ]
  } finally {
    desktop.close()
    x11.close()
    await linux.stop()
  }
}

function unused(): never {
  throw new Error('Only macOS needs it.')
}
