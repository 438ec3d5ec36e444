/** How a helper program talks with the app: a first line when it is ready, then one line of JSON for each that it gets. */
import { createInterface } from 'node:readline'
import { errorMessage } from '../../../window-bridge/result.ts'

/** One request after the other. Resolves when the app has no more of them. */
export async function answerRequests(answer: (request: Record<string, unknown>) => Promise<object>): Promise<void> {
  const print = (reply: object) => process.stdout.write(`${JSON.stringify(reply)}\n`)
  process.stdout.on('error', () => {}) // when the app was killed the program still has to clear up
  print({ ready: true })
  let answered = Promise.resolve()
  const lines = createInterface({ input: process.stdin })
  lines.on('line', (line) => {
    answered = answered
      .then(() => answer(JSON.parse(line)))
      .catch((error) => ({ success: false, reason: errorMessage(error) }))
      .then((reply) => void print(reply))
  })
  await new Promise((resolve) => {
    lines.once('close', resolve)
    for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, resolve) // both come when the app was killed
  })
}
