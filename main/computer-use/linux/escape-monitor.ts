/**
 * Keeps the user's Escape from the program in front, and tells of it. The keyboard waits at each Escape until this program has said
 * whose it is, so an expected one still reaches its program.
 */
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import x11 from 'x11'
import { connectToX11, type X11Connection } from './x11-connection.ts'

const EXPECTED_FOR_MS = 200
/** Other programs may have the key for themselves, such as one with an open menu. Then it can only be heard. */
const HEARD_ONLY_MS = 50
/** What was announced just before the key may still be on its way. */
const ANNOUNCEMENT_MS = 15
/** Somebody may have put a book on the keyboard. */
const MAX_HELD_MS = 5_000
const HELD_INTERVAL_MS = 30
/** The monitor of the run before may only be ending. */
const GRAB_ATTEMPTS = 10
const GRAB_INTERVAL_MS = 100
const CAPS_LOCK = 1 << 1
const POINTER_GOES_ON = 1
const KEYBOARD_WAITS = 0
const SWALLOW = 3
const HAND_ON = 5

let expected: NodeJS.Timeout | undefined
let isLeaving = false
let isHeldDown = async () => false
const input = createInterface({ input: process.stdin })
input.on('line', (line) => {
  if (line === 'QUIT') void leave()
  if (line !== 'EXPECT_ESCAPE') return
  clearTimeout(expected)
  expected = setTimeout(() => {
    expected = undefined
  }, EXPECTED_FOR_MS)
})
input.once('close', leave)
for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, leave) // both come when the app was killed

try {
  await listen(await connectToX11())
  console.log('TAP_READY')
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  console.log('TAP_FAILED')
  process.exitCode = 1
  input.close()
}

/** A key that is held down repeats, and would then reach the program in front. */
async function leave(): Promise<void> {
  isLeaving = true
  for (let heldMs = 0; heldMs < MAX_HELD_MS && (await isHeldDown().catch(() => false)); heldMs += HELD_INTERVAL_MS) {
    await wait(HELD_INTERVAL_MS)
  }
  process.exit()
}

async function listen(connection: X11Connection): Promise<void> {
  const { client, root } = connection
  connection.onEnd(() => process.exit(1))
  const codes = await findKeys(connection, 'XK_Escape')
  isHeldDown = async () => {
    const down = await connection.ask<Buffer>((answer) => client.QueryKeymap(answer))
    return codes.some((code) => down[code >> 3]! & (1 << (code & 7)))
  }
  let heard: NodeJS.Timeout | undefined
  client.on('event', ({ name, keycode, detail, time }) => {
    if (name === 'XIRawKeyPress' && codes.includes(detail!)) {
      clearTimeout(heard)
      heard = setTimeout(judge, HEARD_ONLY_MS)
    } else if (name === 'KeyPress' && codes.includes(keycode!)) {
      clearTimeout(heard)
      void judge().then((isExpected) => client.AllowEvents(isExpected ? HAND_ON : SWALLOW, time))
    }
  })
  const devices = await connection.extension('xinput').catch(() => undefined)
  devices?.XISelectEvents(root, { deviceId: devices.AllMasterDevices, mask: ['RawKeyPress'] })
  const locks = await listLocks(connection)
  let wasRefused = false
  client.on('error', () => {
    wasRefused = true
  })
  for (let attempt = 0; attempt < GRAB_ATTEMPTS; attempt++) {
    if (attempt) await wait(GRAB_INTERVAL_MS)
    wasRefused = false
    // Window managers use Escape with other keys, so it can't be asked for whatever else is held.
    for (const state of locks) {
      for (const code of codes) client.GrabKey(root, 0, state, code, POINTER_GOES_ON, KEYBOARD_WAITS)
    }
    await connection.settle()
    if (!wasRefused) return
  }
  if (!devices) throw new Error('Another program keeps the Escape key for itself.')
}

/** Answers whether the automation has pressed it. */
async function judge(): Promise<boolean> {
  if (!expected) await wait(ANNOUNCEMENT_MS)
  const isExpected = expected !== undefined
  clearTimeout(expected)
  expected = undefined
  if (!isExpected && !isLeaving) console.log('ESCAPE_PRESSED')
  return isExpected
}

/** Each state that Caps Lock and Num Lock can be in. */
async function listLocks(connection: X11Connection): Promise<number[]> {
  const numLock = await findKeys(connection, 'XK_Num_Lock')
  const modifiers = await connection.ask<number[][]>((answer) => connection.client.GetModifierMapping(answer))
  const bit = modifiers.findIndex((codes) => codes.some((code) => numLock.includes(code)))
  return (bit === -1 ? [0] : [0, 1 << bit]).flatMap((state) => [state, state | CAPS_LOCK])
}

/** Some people have two of a kind. */
async function findKeys(connection: X11Connection, name: string): Promise<number[]> {
  const { min_keycode: first, max_keycode: last } = connection.display
  const keys = await connection.ask<number[][]>((answer) =>
    connection.client.GetKeyboardMapping(first, last - first + 1, answer),
  )
  const { code } = x11.keySyms[name]!
  return keys.flatMap(([symbol], at) => (symbol === code ? [first + at] : []))
}
