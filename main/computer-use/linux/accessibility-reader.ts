/**
 * Reads the elements of the application in front. Each line of input is answered with
 * `{ app: { pid, name }, tree, isCut }`, or with an `error`.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { AccessibilityBus } from './accessibility-bus.ts'
import { answerRequests } from './answer-requests.ts'
import { readElementTree } from './element-tree.ts'
import { connectToX11 } from './x11-connection.ts'
import { X11Windows } from './x11-windows.ts'

const bus = new AccessibilityBus()
const opening = Promise.all([connectToX11(), bus.open().then(() => bus.askForElements(true))])
opening.catch(() => {}) // each answer tells it
await answerRequests(async () => {
  try {
    const [x11] = await opening
    return await readFrontProgram(new X11Windows(x11))
  } catch (error) {
    return { error: errorMessage(error) }
  }
})
const [, wasAsked] = await opening.catch(() => [null, true])
if (!wasAsked) await bus.askForElements(false)
process.exit()

/** Programs without elements, such as a simple terminal, are told by their name alone. */
async function readFrontProgram(windows: X11Windows) {
  const front = (await windows.listOfApplications()).find(({ isOwn, isOnScreen }) => !isOwn && isOnScreen)
  if (!front) return { error: 'no window is open' }
  const name = front.className || front.title
  const program = await bus.findProgram(front.pid, name)
  if (!program) return { app: { pid: front.pid, name }, tree: [], isCut: false }
  const [pid, { tree, isCut }] = await Promise.all([bus.readPid(program), readElementTree(bus, program)])
  return { app: { pid, name }, tree, isCut }
}
