/**
 * Reads the elements of the application in front. Each line of input is answered with
 * `{ app: { pid, name }, tree, isCut }`, or with an `error`.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ElementNode } from '../desktop/elements.ts'
import { AccessibilityBus } from './accessibility-bus.ts'
import { answerRequests } from './answer-requests.ts'
import { toOneLine } from './element-names.ts'
import { readElementTree } from './element-tree.ts'
import { connectToX11, type X11Connection } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

const LEAVING_TIMEOUT_MS = 500

const bus = new AccessibilityBus()
const connecting = connectToX11()
connecting.then(
  (x11) => x11.onEnd(() => process.exit(1)),
  () => {}, // each answer tells it
)
/** Whether somebody else wants to know of elements too. */
let wasAsked: boolean | undefined

await answerRequests(async () => {
  try {
    const x11 = await connecting
    await bus.open()
    wasAsked ??= await bus.askForElements(true)
    return await readFrontProgram(x11)
  } catch (error) {
    return { error: errorMessage(error) }
  }
})
if (wasAsked === false) await Promise.race([bus.askForElements(false), wait(LEAVING_TIMEOUT_MS)])
process.exit()

/** The window in front comes first. Programs without elements, such as a simple terminal, are told by their name alone. */
async function readFrontProgram(x11: X11Connection) {
  const front = (await new X11Windows(x11).listOfApplications()).find(({ isOwn, isOnScreen }) => !isOwn && isOnScreen)
  if (!front) return { error: 'no window is open' }
  const name = toOneLine(front.className || front.title)
  const program = await bus.findProgram(front.pid, name)
  if (!program) return { app: { pid: front.pid, name }, tree: [], isCut: false }
  const [pid, { tree, isCut }] = await Promise.all([bus.readPid(program), readElementTree(bus, program, x11)])
  const isFront = ({ name: title }: ElementNode) => Number(title === toOneLine(front.title))
  return { app: { pid, name }, tree: tree.toSorted((one, other) => isFront(other) - isFront(one)), isCut }
}
